/*
 * Checks a receipt by working out afresh, from saved records, which revision each completed target
 * should have. Dates are compared with their saved briefing, calendar accounts with the saved
 * calendar state. One claim without a match is enough to ask for recovery.
 */
import { isWholeAccountIssue } from '../../calendar/state/calendarIssues.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { BriefingSnapshot } from '../../shared/records/briefing.ts'
import type { CalendarAccountState, CalendarStateFile } from '../../shared/records/calendar.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type {
  CompletionCheck,
  ReceiptCheck,
  ReceiptClaim,
} from '../../supervision/completion/CompletionVerifier.ts'
import {
  calendarEvidenceRevision,
  parseCalendarAccountTarget,
} from '../calendar/calendarCoverage.ts'

interface Sources {
  briefings: { read(localDate: string): Promise<BriefingSnapshot | null> }
  calendar(): { read(): Promise<CalendarStateFile> }
}

/** Compares what the routine says with the saved briefings and calendars. */
export function briefingCheck({ briefings, calendar }: Sources): CompletionCheck {
  return {
    async verify({ receipt, occurrence }: ReceiptClaim): Promise<ReceiptCheck> {
      const { stepId, completedTargetIds, outputReferences = [], counts } = receipt
      const accountTargets = completedTargetIds.filter(parseCalendarAccountTarget)
      // The calendar state is read only when an account target needs it.
      const { accounts } = accountTargets.length ? await calendar().read() : { accounts: {} }
      const evidence: [string, string][] = []
      for (const target of completedTargetIds) {
        const claimed = receipt.outputRevisions?.[target]
        const revisions = accountTargets.includes(target)
          ? accountRevisions(accounts, {
              target,
              profile: occurrence.requestedProfile,
              observedAt: receipt.targetObservedAt?.[target],
            })
          : outputReferences.includes(target)
            ? [finishedRevision(await briefings.read(target))]
            : []
        // A target without a claimed revision is never proven, and an undefined revision can't
        // match a claim.
        if (claimed && revisions.includes(claimed)) evidence.push([target, claimed])
      }
      // The days were over before the run came to them.
      if (!outputReferences.length && counts.expired) {
        return { status: 'superseded', evidence: stepId, targets: [] }
      }
      const expected = completedTargetIds.filter(
        (target) => outputReferences.includes(target) || accountTargets.includes(target),
      )
      // The first condition matters when nothing is expected, since 0 of 0 would pass as proven.
      // With three expected and two proven, the answer is needs-recovery, naming those two.
      const isProven = evidence.length > 0 && evidence.length === expected.length
      const targets = evidence.map(([target]) => target)
      return { status: isProven ? 'verified' : 'needs-recovery', evidence, targets }
    },
  }
}

/** Nothing while something of the briefing is still to be done. */
function finishedRevision(briefing: BriefingSnapshot | null) {
  // Only an explicit false counts as incomplete; a briefing that doesn't say passes.
  if (!briefing || briefing.calendarCoverageComplete === false) return undefined
  const { meetings, coverage, revision } = briefing
  // Needed because the check for ready meetings below is true of an empty list. A day without
  // meetings counts only if the calendar was looked at.
  const hasLooked = meetings.length > 0 || coverage.sourceKinds.includes('calendar')
  const isReady = meetings.every(({ preparation }) => preparation?.status === 'ready')
  return hasLooked && isReady ? revision : undefined
}

interface AccountClaim {
  target: string
  observedAt: string | undefined
  profile: RunProfile | null
}

/** An account whose address became known between two reads has a second copy. */
function accountRevisions(accounts: CalendarStateFile['accounts'], claim: AccountClaim) {
  // Can't be null here, as only targets that have parsed are passed in. The key is the hash of an
  // account id, so ids are hashed to find the account.
  const { accountKey } = parseCalendarAccountTarget(claim.target)!
  return Object.values(accounts)
    .filter(({ accountId }) => accountId && sha256Hex(accountId) === accountKey)
    .map((account) => accountRevision(account, claim))
}

function accountRevision(
  account: CalendarAccountState,
  { target, observedAt, profile }: AccountClaim,
) {
  const { from, to } = parseCalendarAccountTarget(target)!
  if (!account.accountId || !observedAt || !profile) return undefined
  const { accountId, identityKey, events, issue } = account
  // A range must enclose the target's: days 1 to 7 cover day 3, days 4 to 7 don't. It must also
  // have been refreshed no earlier than the claim's observation; the latest such one gives the
  // timezone.
  const timezone = account.coverage
    .filter(({ complete, range }) => complete && range.from <= from && range.to >= to)
    .filter(({ refreshedAt }) => refreshedAt >= observedAt)
    .toSorted((one, other) => (one.refreshedAt < other.refreshedAt ? 1 : -1))[0]?.timezone
  if (isWholeAccountIssue(issue) || !timezone) return undefined
  // Takes the time and profile from the claim, but the events as they are saved now. The time of
  // the later refresh stays out, or an honest claim couldn't be matched.
  return calendarEvidenceRevision({
    accountId,
    identityKey,
    observedAt,
    timezone,
    events,
    runProfile: profile,
    range: { from, to },
  })
}
