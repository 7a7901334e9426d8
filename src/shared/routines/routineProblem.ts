/*
 * Turns whatever stopped a routine into one problem for the user and settles whether it may be
 * retried by itself. An error is judged by its class, then by the failure or code that it carries,
 * and last by `classifyFailure`. Failures of source reads are translated into codes of the table
 * in `problemForFailureCode`, but their `automaticRetry` is worked out from the failure. The
 * cause, the earliest time for a retry and the source concerned are laid over the result
 * afterwards, in that order, since the step for the source reads the code and cause set before it.
 */
import * as z from 'zod'
import { classifyFailure } from '../errors/classifyFailure.ts'
import { extractRetryNotBefore } from '../errors/extractRetryNotBefore.ts'
import {
  ProductError,
  RuntimeAccountChangeUnverifiedError,
  WorkspaceBusyError,
} from '../errors/ProductError.ts'
import {
  isRetryableSourceFailure,
  isRunLimitFailure,
  type SourceFailure,
  type SourceFailureCode,
  type SourceFailureStage,
  sourceFailureCodeSchema,
  sourceFailureSchema,
} from '../errors/sourceFailure.ts'
import { EvidenceUnavailableError, WorkspaceSaveError } from '../errors/storageErrors.ts'
import type { RoutineProblem } from '../records/routineProgress.ts'
import type { RoutineId } from '../records/routines.ts'
import { type SourceAccess, sourceAccessSchema } from '../records/sources.ts'
import { isSignInLost } from './isSignInLost.ts'
import { problemForFailureCode, readAccessProblem } from './problemForFailureCode.ts'

interface Options {
  /** The work can go on where it stopped. */
  retryable?: boolean
  /** The AI provider that worked. */
  providerId?: string
  /** Where an error belongs that doesn't say so itself. */
  stage?: SourceFailureStage
}

/** What the user reads of an error that stopped a routine, and whether it may be retried. */
export function routineProblem(
  routineId: RoutineId,
  error: unknown,
  options: Options = {},
): RoutineProblem {
  const problem = classifyRoutineError(routineId, error, options)
  const { failure, sourceAccess } = readDetail(error)
  // The first time found wins: the classified problem's, then one taken from the error, then that
  // of the failure in its detail. The error need not be a ProductError for this; a plain object
  // with `retryNotBefore` will do.
  const retryNotBefore =
    problem.retryNotBefore ?? extractRetryNotBefore(error) ?? failure?.retryNotBefore
  // The branches that classify by 'runtime-unavailable' return no cause, so it is added here.
  // `applySourceAccessProblem` needs it to recognise a refused read whose code alone doesn't show
  // it.
  const isRuntimeFailure = error instanceof ProductError && error.code === 'runtime-unavailable'
  return applySourceAccessProblem(
    {
      ...problem,
      ...(failure && isRuntimeFailure && { cause: failure }),
      ...(retryNotBefore && { retryNotBefore }),
    },
    sourceAccess,
  )
}

/** As `problemForFailureCode`, which also knows the codes of failed source reads. */
export function routineProblemForFailure(
  routineId: RoutineId,
  failureCode: string | null | undefined,
  retryable = false,
  providerId = 'anthropic',
): RoutineProblem {
  const problem = problemForFailureCode(routineId, failureCode, retryable, providerId)
  // The table goes first. 'authentication' is known to both lookups and keeps the table's entry,
  // without a cause.
  if (problem.code !== 'unknown') return problem
  const code = sourceCodes.get(failureCode ?? '')
  if (!code) return problem
  // Only a code has arrived, so the rest of the failure is filled in. The stage has an effect:
  // 'permission-denied' becomes 'permission', which at 'runtime' reads as 'policy-blocked' and
  // not, as for a read, as 'source-unavailable'.
  const cause: SourceFailure = { stage: 'runtime', code, count: 1 }
  return { ...problemForSourceFailure(routineId, cause, retryable, providerId), cause }
}

/** The names under which the codes of source reads arrive. */
const sourceCodes = new Map<string, SourceFailureCode>([
  ...sourceFailureCodeSchema.options.map((code) => [code, code] as const),
  ['rate-limited', 'rate-limit'],
  ['permission-denied', 'permission'],
])

function problemForSourceFailure(
  routineId: RoutineId,
  failure: SourceFailure,
  retryable = false,
  providerId = 'anthropic',
): RoutineProblem {
  const { stage, issue, retryNotBefore } = failure
  // For storage the `issue` decides and the failure's code is not looked at. The table forbids an
  // automatic retry for both codes; the override allows it for a busy workspace whose work can go
  // on.
  if (stage === 'storage') {
    const isBusy = issue === 'workspace-busy'
    const code = isBusy ? 'workspace-busy' : 'storage-unavailable'
    return {
      ...problemForFailureCode(routineId, code, retryable, providerId),
      automaticRetry: isBusy && retryable,
    }
  }
  // The flag has to follow the spread, because the table's answer is only for codes without a
  // failure: 'usage-exhausted' says false there, yet a rate limit comes out as true. A run limit
  // gains a retry here when the work can go on.
  return {
    ...problemForFailureCode(routineId, codeInWords(failure), retryable, providerId),
    automaticRetry: isRetryableSourceFailure(failure) || (retryable && isRunLimitFailure(failure)),
    ...(retryNotBefore && { retryNotBefore }),
  }
}

/** The code under which the table tells of a failed source read, more closely than a run needs it. */
function codeInWords({ stage, code }: SourceFailure) {
  const isRead = stage === 'read' || stage === 'scan'
  switch (code) {
    case 'permission':
      return isRead ? 'source-unavailable' : 'policy-blocked'
    case 'not-found':
      return isRead ? 'source-unavailable' : 'runtime-failed'
    case 'rate-limit':
      return 'usage-exhausted'
    case 'unavailable':
      return 'network'
    case 'provider-stopped':
    case 'internal-error':
      return 'runtime-failed'
    case 'incomplete':
      return 'incomplete-coverage'
    case 'run-limit':
      return 'budget-reached'
    case 'unknown':
      return null
    default:
      // Passes the code on under its own name, so a new source code needs a table entry of that
      // name or a case above. Without either the user gets the general words, as for 'unknown'.
      return code
  }
}

/** Names the source that a problem is about: a denied read is mended there, not in the AI settings. */
function applySourceAccessProblem(
  problem: RoutineProblem,
  sourceAccess: SourceAccess | undefined,
): RoutineProblem {
  if (!sourceAccess) return problem
  const { code, cause } = problem
  // The cause counts beside the code because 'source-unavailable' is not among the codes: a read
  // refused with 'permission' has that code and is known by its cause alone. A lost sign-in is
  // excepted and keeps its own words, with the source added.
  const isDenied =
    !isSignInLost(problem) &&
    (code === 'ai-unavailable' ||
      code === 'permission-blocked' ||
      cause?.code === 'authentication' ||
      cause?.code === 'permission')
  if (!isDenied) return { ...problem, sourceAccess }
  const source = sourceAccess.resource === 'mail' ? 'Mail' : 'Calendar'
  // The code, resolution and action are replaced, while `cause` and `retryNotBefore` stay as they
  // came.
  return {
    ...problem,
    ...readAccessProblem,
    summary: `${source} read access needs attention`,
    automaticRetry: false,
    sourceAccess,
  }
}

/**
 * The first test that fits returns, so the order is part of the result. A class derived from
 * ProductError has to be tested above that branch, or it would be judged by its code alone.
 */
function classifyRoutineError(
  routineId: RoutineId,
  error: unknown,
  { retryable = false, providerId = 'anthropic', stage = 'runtime' }: Options,
): RoutineProblem {
  const forCode = (code: string) => problemForFailureCode(routineId, code, retryable, providerId)
  const forFailure = (failure: SourceFailure) =>
    problemForSourceFailure(routineId, failure, retryable, providerId)

  if (error instanceof RuntimeAccountChangeUnverifiedError) return unverifiedAccountProblem
  if (error instanceof WorkspaceBusyError) {
    return { ...forCode('workspace-busy'), automaticRetry: retryable }
  }
  // The reason serves as the failure code: a full disk arrives as 'storage-full', whose entry
  // forbids an automatic retry.
  if (error instanceof WorkspaceSaveError) return forCode(error.reason)
  if (error instanceof EvidenceUnavailableError) {
    return { ...forCode(error.reason), automaticRetry: retryable }
  }
  if (error instanceof z.ZodError) return forCode('invalid-output')
  if (error instanceof ProductError) {
    // Has to come before the tests below, where 'runtime-unavailable' would become
    // 'ai-unavailable'. A crashed 'documents' process gives 'unknown' instead and is retried
    // whatever `retryable` says.
    if (isOfOwnProcess(error)) {
      const problem = problemForFailureCode(routineId, null, retryable, providerId)
      return { ...problem, automaticRetry: true }
    }
    const { failure } = readDetail(error)
    const failureCode = stageFailureCode(error)
    if (failureCode !== undefined) {
      // If the code is one of a source read, the failure beside it says more, such as the stage,
      // and is used instead. Otherwise the code decides and the failure is only the cause:
      // 'budget-reached' with a failure 'unknown' gives 'run-limit'.
      const problem =
        failure && sourceCodes.has(failureCode)
          ? forFailure(failure)
          : routineProblemForFailure(routineId, failureCode, retryable, providerId)
      return failure ? { ...problem, cause: failure } : problem
    }
    if (error.code === 'runtime-unavailable' && failure) {
      // Taken out before `forFailure`, which would tell of a missing runtime as 'runtime-failed'
      // and ask for another run, where this entry leads to the AI settings.
      if (failure.stage === 'runtime' && failure.code === 'not-found') {
        return problemForFailureCode(routineId, 'runtime-unavailable', true, providerId)
      }
      return isRefusedInspection(error, failure) ? refusedRuntimeProblem : forFailure(failure)
    }
    const problem = routineProblemForFailure(routineId, error.code, retryable, providerId)
    // 'unknown' is no answer yet: the error goes on to `classifyFailure`, which can still
    // recognise it, as it does 'HTTP 503' under the code 'internal'.
    if (problem.code !== 'unknown') return problem
  }
  return forFailure(classifyFailure(error, stage))
}

/**
 * A process that reads documents or checks the memory has ended. It says nothing of the AI, for which all
 * other routines would have to wait.
 */
function isOfOwnProcess({ code, detail }: ProductError) {
  // An error that names no process is not counted here; like one from 'agent', it goes on to be
  // told as a failure of the AI.
  return (
    code === 'runtime-unavailable' && detail.process !== undefined && detail.process !== 'agent'
  )
}

const unverifiedAccountProblem: RoutineProblem = {
  code: 'permission-blocked',
  summary: 'Verify the selected AI account',
  resolution:
    'The last account change could not be confirmed after restart. Open AI settings to verify the account, then retry unfinished work.',
  action: 'ai-settings',
  automaticRetry: false,
}

/**
 * Has the code of an AI that could not be reached, but forbids the automatic retry that the table
 * allows for 'runtime-unavailable'.
 */
const refusedRuntimeProblem: RoutineProblem = {
  code: 'ai-unavailable',
  summary: 'The selected AI runtime needs attention',
  resolution:
    'Check access to the selected runtime and its version in AI settings, then retry unfinished work.',
  action: 'ai-settings',
  automaticRetry: false,
}

function isRefusedInspection({ detail }: ProductError, { code }: SourceFailure) {
  const { runtimeInspection } = detail
  return (
    (runtimeInspection === 'identity' || runtimeInspection === 'installation') &&
    (code === 'permission' || code === 'invalid-request')
  )
}

/** The code by which a bounded piece of AI work ended: its error class lives in the main process. */
function stageFailureCode(error: ProductError) {
  // Undefined tells the caller that the error has no such code and that its other branches should
  // decide.
  const { failureCode } = error as { failureCode?: unknown }
  return typeof failureCode === 'string' ? failureCode : undefined
}

function readDetail(error: unknown) {
  const { failure, sourceAccess } = error instanceof ProductError ? error.detail : {}
  // `safeParse` leaves `data` undefined on a mismatch and doesn't throw, so a malformed detail
  // counts as absent, as does that of an error of another class.
  return {
    failure: sourceFailureSchema.safeParse(failure).data,
    sourceAccess: sourceAccessSchema.safeParse(sourceAccess).data,
  }
}
