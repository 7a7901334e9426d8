import { cutText } from '../../shared/memory/cutText.ts'
import { holdsAgentSettings } from '../../shared/node/holdsAgentSettings.ts'
import type { AgentWorkerInboundMessage } from '../../shared/records/agentWorkerProtocol.ts'
import { whileWanted } from '../../shared/whileWanted.ts'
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

const timeLimitMs = 40_000

/**
 * Asks the agent about itself. It gets no tools to work with and is closed with the answer, or when
 * none comes in time: an agent that hangs would stay for good.
 */
export async function askAgent<Answer>(
  { executablePath, workspacePath }: Omit<Inquiry, 'requestId'>,
  options: Options,
  ask: (agent: Query) => Promise<Answer>,
) {
  const { query } = await loadAgentSdk()
  const stop = new AbortController()
  const agent = query({
    prompt: silence,
    options: {
      cwd: workspacePath,
      pathToClaudeCodeExecutable: executablePath,
      permissionMode: 'dontAsk',
      allowedTools: [],
      tools: [],
      disallowedTools: workingTools,
      mcpServers: {},
      strictMcpConfig: true,
      env: agentEnvironment(),
      abortController: stop,
      ...options,
    },
  })
  const deadline = setTimeout(
    () => stop.abort(new Error('Claude did not answer in time.')),
    timeLimitMs,
  )
  try {
    return await whileWanted(ask(agent), stop.signal)
  } finally {
    clearTimeout(deadline)
    agent.close()
  }
}

/** Whether the agent may read what the workspace says about agents. */
export async function projectSettings({
  workspacePath,
}: Pick<Inquiry, 'workspacePath'>): Promise<'project'[]> {
  return (await holdsAgentSettings(workspacePath)) ? [] : ['project']
}

/**
 * What the main process is told of an inquiry that failed. It may hold all that the agent wrote
 * before its end, and catalogs and reports have room for a message of 500 characters.
 */
export function failureText(failure: unknown, fallback: string) {
  return cutText((failure instanceof Error && failure.message) || fallback, 500)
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
