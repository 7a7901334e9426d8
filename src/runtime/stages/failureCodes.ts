/*
 * Brings errors and code names from several sources down to one small set, and tells from it
 * whether trying again is vain. An error goes through `routineFailureCode` to a runtime code,
 * which `isTerminalFailureCode` looks up in the table of true and false. `isNonRetryableFailure`
 * joins the two, and also holds back an error that names a time for its next try.
 */
import { extractRetryNotBefore } from '../../shared/errors/extractRetryNotBefore.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import {
  type SourceFailureCode,
  sourceFailureCodeSchema,
  sourceFailureSchema,
} from '../../shared/errors/sourceFailure.ts'
import { RoutineStageError } from '../RoutineStageError.ts'

/** The codes by which a routine decides what to do about a failure; true where trying again is vain. */
const runtimeFailureCodes = {
  'invalid-request': true,
  authentication: true,
  'usage-exhausted': true,
  'policy-blocked': true,
  provider: false,
  network: false,
  timeout: false,
  cancelled: true,
  'budget-reached': false,
  'runtime-unavailable': false,
  'connector-unavailable': true,
  'invalid-structured-output': false,
}
type RuntimeFailureCode = keyof typeof runtimeFailureCodes

/**
 * For example, `rate-limit` becomes `usage-exhausted`, which is terminal, while `unavailable`
 * becomes `network`, which may be tried again. As a `Record` it must name each source code, so a
 * new one won't compile until it is placed here.
 */
const fromSource: Record<SourceFailureCode, RuntimeFailureCode> = {
  authentication: 'authentication',
  permission: 'policy-blocked',
  'rate-limit': 'usage-exhausted',
  timeout: 'timeout',
  unavailable: 'network',
  'provider-stopped': 'provider',
  'not-found': 'connector-unavailable',
  'invalid-request': 'invalid-request',
  'invalid-output': 'invalid-structured-output',
  incomplete: 'provider',
  'run-limit': 'budget-reached',
  'internal-error': 'provider',
  unknown: 'provider',
}

/**
 * Codes that are neither runtime codes nor looked up through `fromSource`.
 */
const otherNames: Record<string, RuntimeFailureCode> = {
  'structured-output-missing': 'invalid-structured-output',
  'structured-output-retries-exhausted': 'invalid-structured-output',
  'validation-failed': 'invalid-structured-output',
  'permission-denied': 'policy-blocked',
  'rate-limited': 'usage-exhausted',
}

/** By which memory work decides whether to go on. What the user reads is told by `routineProblem`. */
export function routineFailureCode(error: unknown): RuntimeFailureCode {
  // An error of unknown kind counts as `provider`, so it may be tried again.
  if (!(error instanceof ProductError)) return 'provider'
  const source = sourceFailureSchema.safeParse(error.detail.failure).data?.code
  // Must come before the lookup below: `runtime-unavailable` is itself a known code that allows
  // another try, which would hide that the user has to sign in.
  if (error.code === 'runtime-unavailable' && source === 'authentication') return source
  const code = error instanceof RoutineStageError ? error.failureCode : error.code
  // The error's own code wins; the source failure in its detail is asked only when that code is
  // unknown.
  return known(code) ?? (source ? fromSource[source] : 'provider')
}

/** Whether the same work would fail again, until the user or time has changed something. */
export function isTerminalFailureCode(code: string) {
  const source = sourceFailureCodeSchema.safeParse(code).data
  const runtimeCode = source ? fromSource[source] : known(code)
  // A code that neither table knows is not terminal.
  return runtimeCode !== undefined && runtimeFailureCodes[runtimeCode]
}

export function isNonRetryableFailure(error: unknown) {
  // Such an error would fail again if tried right away, even when its code alone allows another
  // try.
  if (extractRetryNotBefore(error)) return true
  return error instanceof ProductError && isTerminalFailureCode(routineFailureCode(error))
}

function known(code: string): RuntimeFailureCode | undefined {
  return Object.hasOwn(runtimeFailureCodes, code) ? (code as RuntimeFailureCode) : otherNames[code]
}
