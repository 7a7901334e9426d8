/** The one module that names the provider's agent SDK. */
export type {
  HookCallback,
  HookInput,
  HookJSONOutput,
  McpSdkServerConfigWithInstance,
  ModelInfo,
  Options,
  Query,
  SDKMessage,
  SDKResultMessage,
  SDKUserMessage,
  SlashCommand,
} from '@anthropic-ai/claude-agent-sdk'

/** Loaded with the first run or inquiry: the process has to be ready long before. */
export const loadAgentSdk = () => import('@anthropic-ai/claude-agent-sdk')

/** What the agent program is started with, beside what a run adds. */
export function agentEnvironment() {
  return { ...process.env, CLAUDE_AGENT_SDK_CLIENT_APP: 'tavrin/0.1.0' }
}
