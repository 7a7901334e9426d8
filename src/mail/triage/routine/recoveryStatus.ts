/*
 * Works out which open mail items may be tried again without the user, and fits a problem to that
 * answer. recoveryStatus goes mailbox by mailbox: one pausing failure, as judged by pauses, holds
 * back all of its items. recoveryProblem turns the outcome into retry fields, or into another
 * problem if blockers leave nothing to retry. Both can emit diagnostic events on the way, so
 * asking twice may report twice.
 */
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import {
  type MailSourceFailure,
  mergeSourceFailures,
  type SourceFailure,
} from '../../../shared/errors/sourceFailure.ts'
import { emailTriageProblem } from '../../../shared/mail/emailTriageProblem.ts'
import type { EmailTriageAccountState } from '../../../shared/records/emailTriage.ts'
import type { RoutineProblem } from '../../../shared/records/routineProgress.ts'
import { problemForFailureCode } from '../../../shared/routines/problemForFailureCode.ts'
import type { TriageOverview } from '../state/EmailTriageStore.ts'
import { retriesAutomatically } from '../state/recoveryItems.ts'

interface RecoveryStatus {
  /** The targets that may be tried again without the user. */
  automaticRetryTargetIds: string[]
  /** The failures that keep their accounts from it. */
  blockers: SourceFailure[]
  diagnostics: MailSourceFailure[]
}

/** What may be tried again by itself: nothing in a mailbox that waits for the user. */
export function recoveryStatus(
  { accounts }: Pick<TriageOverview, 'accounts'>,
  targetIds: readonly string[],
): RecoveryStatus {
  const asked = new Set(targetIds)
  const status: RecoveryStatus = { automaticRetryTargetIds: [], blockers: [], diagnostics: [] }
  for (const state of Object.values(accounts)) {
    const open = state.recovery.filter(({ id }) => asked.has(id))
    // A mailbox with none of the asked items is skipped before its failures are read, so they
    // neither block nor get reported.
    if (open.length === 0) continue
    const pausing = (state.failures ?? []).filter((failure) => pauses(failure, state))
    status.blockers.push(...pausing)
    const { account } = state
    for (const failure of pausing) {
      diagnostics.emit('email.recovery-paused', fieldsOf(failure))
      const { accountId, provider } = account ?? {}
      // A failure without a known account is still a blocker but not a diagnostic, so blockers can
      // be filled while diagnostics is empty.
      if (accountId && provider) status.diagnostics.push({ ...failure, accountId, provider })
    }
    if (pausing.length > 0) continue
    status.automaticRetryTargetIds.push(...open.filter(retriesAutomatically).map(({ id }) => id))
  }
  return { ...status, blockers: mergeSourceFailures(status.blockers) }
}

/** A problem as it is for these targets: whether they are tried again without the user, and which. */
export function recoveryProblem(
  problem: RoutineProblem,
  targetIds: readonly string[],
  overview: Pick<TriageOverview, 'accounts'>,
  providerId: string,
): RoutineProblem {
  if (targetIds.length === 0) return problem
  const paused = { automaticRetry: false, automaticRetryTargetIds: [] }
  // These codes rule out automatic retry whatever the mailboxes say, so the overview isn't
  // consulted.
  if (needsUser.has(problem.code)) return { ...problem, ...paused }
  // Within this function the local diagnostics hides the imported facade of the same name.
  const { automaticRetryTargetIds, blockers, diagnostics } = recoveryStatus(overview, targetIds)
  // Blockers replace the problem only when nothing at all can be retried. A single storage failure
  // outranks the others; next come failures with a known mailbox, and without any the given
  // problem stays.
  if (automaticRetryTargetIds.length === 0 && blockers.length > 0) {
    const isOfStorage = blockers.some(({ stage }) => stage === 'storage')
    const blocked = isOfStorage
      ? problemForFailureCode('email-triage', 'storage-unavailable', true, providerId)
      : diagnostics.length > 0
        ? emailTriageProblem(diagnostics, 'ready', providerId)
        : problem
    return { ...blocked, ...paused, diagnostics }
  }
  // With two of five targets retried, the resolution says that the rest needs the user. With five
  // of five, or none, the problem keeps its own.
  const isPart =
    automaticRetryTargetIds.length > 0 && automaticRetryTargetIds.length < targetIds.length
  return {
    ...problem,
    automaticRetry: automaticRetryTargetIds.length > 0,
    automaticRetryTargetIds,
    ...(isPart && { resolution: partResolution }),
  }
}

const partResolution =
  'Saved results are kept. Retryable email items will retry automatically; other failed items still need manual attention.'

const needsUser = new Set<RoutineProblem['code']>([
  'ai-unavailable',
  'storage-unavailable',
  'permission-blocked',
])

/**
 * Storage and authentication failures hold up the whole mailbox, and so does a refused permission
 * outside reading. A refused read does so only if single mails don't account for it.
 */
function pauses(failure: SourceFailure, { recovery }: EmailTriageAccountState) {
  const { stage, code, count, httpStatus, providerCode } = failure
  if (stage === 'storage' || code === 'authentication') return true
  if (code !== 'permission') return false
  if (stage !== 'read') return true
  // Sums the refusals of single mails with the same status and provider code. If the failure
  // counts 3 and the items add up to 2, one refusal is unexplained and the mailbox pauses; at 3 it
  // goes on.
  const denied = recovery
    .filter(
      ({ kind, target, failure: own }) =>
        kind === 'read' &&
        target !== null &&
        own.stage === 'read' &&
        own.code === 'permission' &&
        own.httpStatus === httpStatus &&
        own.providerCode === providerCode,
    )
    .reduce((sum, { failure: own }) => sum + own.count, 0)
  if (denied < count) return true
  // Only these mails are refused, and not the mailbox.
  diagnostics.emit('email.recovery-item-denied', fieldsOf(failure))
  return false
}

function fieldsOf({ stage, code, issue, count }: SourceFailure) {
  return { stage, count, failureCode: code, ...(issue && { failureIssue: issue }) }
}
