/*
 * Carries the reason why LinkedIn could not be read from the point of failure to the words the
 * user sees. The error derives its product code from the reason once, when it is built. Later the
 * reason and the routine's id together give a problem record: shared defaults come first, and the
 * fields set here replace them. The text tables are read only when that happens, so they may stand
 * below the function.
 */
import { ProductError } from '../shared/errors/ProductError.ts'
import type { RoutineProblem } from '../shared/records/routineProgress.ts'
import { routineProblemForFailure } from '../shared/routines/routineProblem.ts'
import type { LinkedInRoutineId } from './LinkedInRoutineId.ts'

type AccessReason =
  /** No tool of the browser is allowed. */
  | 'permission'
  | 'read-blocked'
  | 'read-failed'
  | 'login-required'
  /** LinkedIn wants the user to prove who they are. */
  | 'restricted'
  | 'account-changed'

/** Why LinkedIn could not be read in the user's browser. */
export class LinkedInAccessError extends ProductError {
  readonly reason: AccessReason

  constructor(reason: AccessReason, options?: ErrorOptions) {
    // Only a failed read counts as trouble at run time; 'login-required', for one, becomes
    // 'policy-blocked'.
    const code = reason === 'read-failed' ? 'runtime-unavailable' : 'policy-blocked'
    super(code, 'LinkedIn browser access needs attention.', { reason }, options)
    this.reason = reason
  }
}

const routineNames: Record<LinkedInRoutineId, string> = {
  'linkedin-messages': 'LinkedIn Messages',
  'linkedin-content-pulse': 'Diriruz Odero',
}

/** What the user reads of it, and what they can do. */
export function linkedInAccessProblem(
  routineId: LinkedInRoutineId,
  { reason }: LinkedInAccessError,
): RoutineProblem {
  // This choice differs from the error's own code: 'login-required' is 'policy-blocked' there, but
  // takes its defaults from 'source-unavailable' here.
  const isBlocked = reason === 'read-blocked'
  // Only a failed read may be retried unattended; the other reasons send the user to the connector
  // settings.
  const isFailed = reason === 'read-failed'
  return {
    ...routineProblemForFailure(routineId, isBlocked ? 'policy-blocked' : 'source-unavailable'),
    connectorSection: routineId,
    automaticRetry: isFailed,
    action: isFailed ? 'retry' : 'connector-settings',
    summary: summaries[reason](routineNames[routineId]),
    resolution: resolutions[reason] ?? openSettings,
  }
}

/**
 * A full record, so a new reason does not compile until it has a summary.
 */
const summaries: Record<AccessReason, (name: string) => string> = {
  'read-failed': () => 'LinkedIn could not be read during this review.',
  'read-blocked': () => 'A browser tool permission check blocked the LinkedIn review.',
  permission: (name) => `Enable Browser research for ${name}.`,
  'login-required': (name) => `Sign in to LinkedIn to continue ${name}.`,
  restricted: () => 'LinkedIn is asking for an account check.',
  'account-changed': () => 'The signed-in LinkedIn account changed.',
}

/**
 * A reason without an entry falls back to the general advice below.
 */
const resolutions: Partial<Record<AccessReason, string>> = {
  'read-failed':
    'Retry the unfinished work. Saved results are kept. If it repeats, check LinkedIn and report the problem.',
  'read-blocked':
    "Check Browser research for this routine's AI provider in Tools & Connectors, then try again. If access is already enabled, report the problem.",
}

const openSettings =
  "Open Tools & Connectors. Check Browser research for this routine's AI provider and selected account. Open LinkedIn to resolve any sign-in or account check, then try again."
