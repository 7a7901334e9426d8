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

import { withSafeGit } from '../shared/node/withSafeGit.ts'

/** So big that the process has to tell before that it is ready. */
export const loadAgentSdk = () => import('@anthropic-ai/claude-agent-sdk')

/** What the agent program is started with, beside what a run adds. */
export function agentEnvironment() {
  return {
    ...withSafeGit(process.env),
    CLAUDE_AGENT_SDK_CLIENT_APP: 'tavrin/0.1.0',
    // A product tool that takes long, such as a command, would go on without the model.
    CLAUDE_CODE_MCP_AUTO_BACKGROUND_MS: '0',
  }
}
