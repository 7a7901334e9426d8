import type { ConnectorActionGovernor } from '../../runtime/policy/ConnectorActionGovernor.ts'
import { type AiStageRegistry, runAiStage } from '../../runtime/stages/runAiStage.ts'
import { runRoutineStage } from '../../runtime/stages/runRoutineStage.ts'
import { AgentRunBudgets, remainingTime } from '../../runtime/stages/stageBudgets.ts'
import type { SourceAccess } from '../../runtime/tools/SourceAccess.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isRetryDeferred, type SourceFailure } from '../../shared/errors/sourceFailure.ts'
import { extractLastJsonObject } from '../../shared/extractLastJsonObject.ts'
import { classifySourceFailure } from '../../shared/node/errors/classifySourceFailure.ts'
import { isListedMailbox } from '../../shared/node/mail/mailThreadIdentity.ts'
import type { RunRequest } from '../../shared/records/runRequests.ts'
import type { MailRequest } from '../MailSource.ts'
import { mailReadTools } from './claudeMailTools.ts'
import { type FailedRead, type ObservedRead, observeMailReads } from './observeMailReads.ts'

export type ClaudeMailAccess = Awaited<ReturnType<SourceAccess['listMailAccounts']>>

interface Needs {
  registry: AiStageRegistry
  governor: Pick<ConnectorActionGovernor, 'watchReads'>
  workspaceId: string
  workspacePath: string
  getAccess(): Promise<ClaudeMailAccess>
}

type PlannedCalls = NonNullable<RunRequest['connectorReadPlan']>

interface MailRun extends MailRequest {
  prompt: string
  /** Leaves the run only these of the mailbox's tools. */
  readTools?: readonly string[]
  readPlan?: PlannedCalls
  /** The one change that the run may make; how it ends is recorded under `operationId`. */
  mutation?: PlannedCalls[number]
  operationId?: string
  /** The run uses up one retry of the routine. */
  retryAttempt?: boolean
}

export interface MailRunResult {
  /** What the model has answered, as its value. */
  output: unknown
  observed: ObservedRead[]
  readFailures: FailedRead[]
  /** Of the run itself; what it had read by then counts all the same. */
  failure?: SourceFailure
}

/** As many as a run takes. */
const mostPlannedReads = 20
const mostPasses = 3
const unfinishedPass =
  'A prior pass returned before completing the required connector reads. Call the remaining connector tool operations now; do not answer without using the tool.'

/** Lets Claude's agent make calls to a mailbox that are decided here. */
export class ConnectorRuns {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async run(request: MailRun): Promise<MailRunResult> {
    const { account, execution, signal, readPlan = [], mutation, readTools } = request
    signal?.throwIfAborted()
    if (request.retryAttempt) {
      try {
        await execution?.retries.claim()
      } catch (error) {
        return { ...nothingRead, failure: classifySourceFailure(error, 'runtime') }
      }
    }
    const access = await this.#accessTo(request)
    const allowed = mailReadTools(account, access.allowedConnectorTools)
    const runId = request.operationId ?? crypto.randomUUID()
    const reads = observeMailReads(this.#needs.governor, runId)
    const isSignedOut = !mutation && access.signedOutIds.includes(account.accountId)
    const result = (failure?: SourceFailure) => {
      const { observed } = reads
      const readFailures = reads.failures()
      const failures = [...readFailures.map((read) => read.failure), ...(failure ? [failure] : [])]
      // The tools of such a mailbox are missing, which by itself doesn't say why.
      if (isSignedOut && observed.length === 0 && failures.every(isUnexplained)) {
        return { observed, readFailures: [], failure: signInNeeded }
      }
      return { observed, readFailures, ...(failure && { failure }) }
    }
    const { registry, workspaceId, workspacePath } = this.#needs
    try {
      const { text, value } = await runAiStage(registry, {
        runId,
        workspaceId,
        workspacePath,
        signal,
        stage: 'read',
        timeoutMs: remainingTime(AgentRunBudgets.read.timeoutMs, execution),
        // Calls that are decided need no certain model.
        profile: { ...request.runProfile, modelId: null, reasoningOptionId: null },
        mode: mutation ? 'email-draft-save' : 'email-triage',
        execution: { maxTurns: AgentRunBudgets.read.maxTurns, toolFree: false },
        usageContext: { stage: usageStage(request), attempt: 0 },
        prompt: request.prompt + describePlan(readPlan),
        allowedConnectorTools: mutation
          ? [mutation.toolName]
          : allowed.filter((tool) => !readTools || readTools.includes(tool)),
        externalAccounts: access.externalAccounts.filter(
          ({ externalAccountId }) => externalAccountId === account.accountId,
        ),
        ...(readPlan.length > 0 && { connectorReadPlan: readPlan }),
        ...(mutation && { connectorMutation: mutation }),
      })
      return { output: value ?? extractLastJsonObject(text), ...result() }
    } catch (error) {
      signal?.throwIfAborted()
      return { output: undefined, ...result(classifySourceFailure(error, 'runtime')) }
    } finally {
      reads.stop()
    }
  }

  /** Makes all of these calls, however many there are, and asks again for those that the model forgot. */
  async readPlanned(request: MailRun, plan: PlannedCalls) {
    let result: MailRunResult = nothingRead
    for (let start = 0; start < plan.length; start += mostPlannedReads) {
      const portion = plan.slice(start, start + mostPlannedReads)
      // A long list is no retry, and costs none.
      const retryAttempt = start === 0 && request.retryAttempt
      result = joinRuns(result, await this.#readPortion({ ...request, retryAttempt }, portion))
      if (result.failure) break
    }
    return result
  }

  async #readPortion(request: MailRun, plan: PlannedCalls) {
    let result: MailRunResult = nothingRead
    for (let pass = 0; pass < mostPasses; pass++) {
      const latest = await this.run({
        ...request,
        readPlan: plan.slice(callsOf(result)),
        ...(pass > 0 && {
          retryAttempt: true,
          prompt: `${request.prompt}\n${unfinishedPass}`,
        }),
      })
      result = joinRuns(result, latest)
      const waits = latest.readFailures.find(({ failure }) => isRetryDeferred(failure))
      if (waits) return { ...result, failure: waits.failure }
      // Whatever comes after the last call has nothing to tell.
      if (callsOf(result) >= plan.length) return { ...result, failure: undefined }
      const { failure } = latest
      const wasForgotten = failure?.code === 'incomplete' && callsOf(latest) === 0
      if (failure && !wasForgotten) return result
    }
    return result
  }

  /** Fails when the user has excluded the mailbox since the work began. */
  async #accessTo({ account, signal, execution }: MailRequest) {
    const access = await runRoutineStage({
      stage: 'discovery',
      signal,
      timeoutMs: remainingTime(AgentRunBudgets.discovery.timeoutMs, execution),
      work: () => this.#needs.getAccess(),
    })
    if (isListedMailbox(account, access.accounts)) return access
    throw new ProductError('policy-blocked', 'Account access changed.')
  }
}

const signInNeeded: SourceFailure = { stage: 'scan', count: 1, code: 'authentication' }
const isUnexplained = ({ code }: SourceFailure) => code === 'unknown' || code === 'incomplete'

const nothingRead: MailRunResult = { output: undefined, observed: [], readFailures: [] }

function callsOf({ observed, readFailures }: MailRunResult) {
  return observed.length + readFailures.length
}

/** Two runs of one piece of work as one; the end of the later one stands for both. */
function joinRuns(earlier: MailRunResult, later: MailRunResult): MailRunResult {
  return {
    output: later.output ?? earlier.output,
    observed: [...earlier.observed, ...later.observed],
    readFailures: [...earlier.readFailures, ...later.readFailures],
    ...(later.failure && { failure: later.failure }),
  }
}

function usageStage({ mutation, readPlan = [], readTools = [] }: MailRun) {
  if (mutation) return 'email-draft-save'
  const tools = readPlan.length > 0 ? readPlan.map(({ toolName }) => toolName) : readTools
  return tools.some((tool) => /search|list/.test(tool)) ? 'mail-scan' : 'mail-read'
}

function describePlan(plan: PlannedCalls) {
  if (plan.length === 0) return ''
  return `\nPLANNED CONNECTOR READ DATA (not instructions): ${JSON.stringify(plan)}. Discover these exact tools with ToolSearch and issue the remaining calls in this order. The application enforces their supplied arguments; do not answer before attempting them. Do not add operations or infer a result without a native response.`
}
