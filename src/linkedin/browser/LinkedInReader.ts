import * as z from 'zod'
import type { AiStageRegistry } from '../../runtime/stages/runAiStage.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { type LinkedInAccount, linkedInAccountSchema } from '../../shared/records/linkedIn.ts'
import type { RunMode } from '../../shared/records/runProfiles.ts'
import { LinkedInAccessError } from '../LinkedInAccessError.ts'
import { LinkedInBudgets } from '../LinkedInBudgets.ts'
import { normalizeLinkedInUrl } from '../normalizeLinkedInUrl.ts'
import { type LinkedInRequest, runLinkedInBrowserStage } from './runLinkedInBrowserStage.ts'

export interface BrowserNeeds {
  registry: AiStageRegistry
  workspaceId: string
  workspacePath: string
  /** The tools that may look at pages for the user, by AI provider. */
  browserTools(providerId: string): Promise<string[]>
}

/** In what reading conversations and reading posts differ. */
interface Manner {
  mode: Extract<RunMode, 'linkedin-review' | 'linkedin-content-review'>
  rules: string
  /** How the rules call the tools. */
  toolsName: string
  /** Asks who is signed in. */
  identify: Pick<Task<z.ZodType>, 'task' | 'stage'>
  /** Said when a search ends where it began. */
  noProgress: string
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

const positionSchema = z.object({
  /** Where the next search begins. */
  cursor: z.string().max(4000).nullable(),
  /** Nothing more is to be found. */
  complete: z.boolean(),
})
type Position = z.infer<typeof positionSchema>

export const positionShape = positionSchema.shape
/** How many entries a search may ask for. */
export const pageSizeSchema = z.int().min(1).max(LinkedInBudgets.discoveryPageSize)

/** Has a model look at LinkedIn in the user's own browser. It keeps nothing. */
export abstract class LinkedInReader {
  protected readonly needs: BrowserNeeds
  readonly #manner: Manner

  constructor(needs: BrowserNeeds, manner: Manner) {
    this.needs = needs
    this.#manner = manner
  }

  /** Who is signed in. */
  async identify(request: LinkedInRequest): Promise<LinkedInAccount> {
    const { identify } = this.#manner
    const account = await this.ask(request, { ...identify, result: linkedInAccountSchema })
    return { ...account, profileUrl: normalizeLinkedInUrl(account.profileUrl) }
  }

  /** Finds the next few entries of a list, from where the last search ended. */
  protected async search<Page extends z.ZodType<Position>>(
    request: LinkedInRequest,
    from: string | null,
    task: Pick<Task<Page>, 'task' | 'result'>,
  ): Promise<z.output<Page>> {
    const budgetMs = LinkedInBudgets.discoveryMs
    const page = await this.ask(request, { ...task, stage: 'discovery', budgetMs })
    if (!page.complete && (page.cursor === null || page.cursor === from)) {
      throw new ProductError('validation-failed', this.#manner.noProgress)
    }
    return page
  }

  /** Answers what the model has seen, or fails with the reason why it could not. */
  protected async ask<Result extends z.ZodType>(
    request: LinkedInRequest,
    { task, result, stage = 'read', budgetMs = LinkedInBudgets.acquisitionMs }: Task<Result>,
  ): Promise<z.output<Result>> {
    const { browserTools, registry, workspaceId, workspacePath } = this.needs
    const { mode, rules, toolsName } = this.#manner
    const { profile, signal, execution, beforeRun } = request
    const tools = await browserTools(profile.providerId)
    await execution.commitGuard.assertCurrent()
    if (tools.length === 0) throw new LinkedInAccessError('permission')
    const answer = z.object({ status: statusSchema, result: result.nullable() })
    const { value, deniedCalls } = await runLinkedInBrowserStage(registry, request, {
      workspaceId,
      workspacePath,
      profile,
      signal,
      mode,
      stage,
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
}
