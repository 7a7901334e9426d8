import type { AgentWorkerInboundMessage } from '../../shared/records/agentWorkerProtocol.ts'
import {
  agentEnvironment,
  loadAgentSdk,
  type Options,
  type Query,
  type SDKUserMessage,
} from '../agentSdk.ts'

/** A question of the main process about the agent itself. */
export type Inquiry = Omit<Extract<AgentWorkerInboundMessage, { type: 'usage' }>, 'type'>

/** The provider's record fields that every answer carries. */
export const provider = {
  schemaVersion: 1,
  providerId: 'anthropic',
  providerDisplayName: 'Claude',
} as const

/** Asks the agent about itself. It gets no tools to work with and is closed with the answer. */
export async function askAgent<Answer>(
  { executablePath, workspacePath }: Omit<Inquiry, 'requestId'>,
  options: Options,
  ask: (agent: Query) => Promise<Answer>,
) {
  const { query } = await loadAgentSdk()
  const agent = query({
    prompt: silence,
    options: {
      cwd: workspacePath,
      pathToClaudeCodeExecutable: executablePath,
      permissionMode: 'dontAsk',
      allowedTools: [],
      tools: [],
      disallowedTools: workingTools,
      env: agentEnvironment(),
      ...options,
    },
  })
  try {
    return await ask(agent)
  } finally {
    agent.close()
  }
}

/** What the main process is told of an inquiry that failed. */
export function failureText(failure: unknown, fallback: string) {
  return (failure instanceof Error && failure.message) || fallback
}

export const workingTools = [
  'Bash',
  'Read',
  'Write',
  'Edit',
  'NotebookEdit',
  'Glob',
  'Grep',
  'WebSearch',
  'WebFetch',
  'Task',
]

/** An empty text would be sent, and begin a model turn at the cost of the user's allowance. */
const silence: AsyncIterable<SDKUserMessage> = {
  [Symbol.asyncIterator]: () => ({ next: () => new Promise(() => {}) }),
}
