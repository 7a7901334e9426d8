import * as z from 'zod'
import type { AiStageRegistry } from '../../runtime/stages/runAiStage.ts'
import type { RunMode } from '../../shared/records/runProfiles.ts'
import { LinkedInAccessError } from '../LinkedInAccessError.ts'
import { LinkedInBudgets } from '../LinkedInBudgets.ts'
import { type LinkedInRequest, runLinkedInBrowserStage } from './runLinkedInBrowserStage.ts'

export interface BrowserNeeds {
  registry: AiStageRegistry
  workspaceId: string
  workspacePath: string
  /** The tools that may look at pages for the user, by AI provider. */
  browserTools(providerId: string): Promise<string[]>
}

interface Manner {
  mode: Extract<RunMode, 'linkedin-review' | 'linkedin-content-review'>
  rules: string
  /** How the rules call the tools. */
  toolsName: string
}

interface Task<Result extends z.ZodType> {
  task: string
  result: Result
  /** To find something takes longer than to read what is known. */
  stage?: 'discovery' | 'read'
  budgetMs?: number
}

const maxTurns = 32

const statusSchema = z.enum([
  'ok',
  'login-required',
  'restricted',
  'account-changed',
  'unavailable',
])

interface Answer<Result> {
  status: z.infer<typeof statusSchema>
  result: Result | null
}

/** Has a model read something on LinkedIn. It answers what it has seen, or why it could not. */
export async function readLinkedIn<Result extends z.ZodType>(
  { browserTools, registry, workspaceId, workspacePath }: BrowserNeeds,
  request: LinkedInRequest,
  { mode, rules, toolsName }: Manner,
  { task, result, stage = 'read', budgetMs = LinkedInBudgets.acquisitionMs }: Task<Result>,
): Promise<z.output<Result>> {
  const { profile, signal, execution, beforeRun } = request
  const tools = await browserTools(profile.providerId)
  await execution.commitGuard.assertCurrent()
  if (tools.length === 0) throw new LinkedInAccessError('permission')
  const answer = z.object({ status: statusSchema, result: result.nullable() })
  const { value, deniedCalls } = await runLinkedInBrowserStage(registry, request, {
    ...{ workspaceId, workspacePath, profile, signal, mode, stage },
    allowedConnectorTools: tools,
    requireToolRead: true,
    execution: { maxTurns, toolFree: false },
    timeoutMs: budgetMs,
    prompt: [rules, `${toolsName}: ${JSON.stringify(tools)}`, task].join('\n'),
    outputSchema: z.toJSONSchema(answer, { io: 'input' }),
    async beforeRun(runId) {
      await beforeRun(runId)
      await execution.commitGuard.assertCurrent()
    },
  })
  const { status, result: found } = answer.parse(value) as Answer<z.output<Result>>
  if (status !== 'ok' && status !== 'unavailable') throw new LinkedInAccessError(status)
  // An empty success would look like an empty inbox.
  if (status === 'unavailable' || found === null) {
    throw new LinkedInAccessError(deniedCalls ? 'read-blocked' : 'read-failed')
  }
  return found
}
