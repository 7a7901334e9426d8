/*
 * Turns the runs of one workspace into its open notices. The runs are sorted by time and handed to
 * IssueEntries, whose entries are joined by issue id, so that one notice can cover several
 * targets. A notice is then matched with the active runs that share the access scope of its source
 * run, to show what is being tried again, and narrowed so that its summary counts just the targets
 * still open.
 */
import { compareTexts } from '../compareTexts.ts'
import type { RoutineOccurrence } from '../records/routineOccurrence.ts'
import type { IssueTargetRecovery, RoutineIssue } from '../records/routineOverview.ts'
import type { IssueRetirement } from '../records/routineStorage.ts'
import { allowsAutomaticRetry } from './allowsAutomaticRetry.ts'
import {
  type IsRetired,
  IssueEntries,
  type IssueEntry,
  isLater,
  type SettledTarget,
} from './IssueEntries.ts'
import { accessScopeKey } from './issueKeys.ts'
import { attemptsOfTargets, narrowIssueTargets } from './narrowIssueTargets.ts'
import { isActiveOccurrence } from './occurrenceAdmission.ts'
import { limitsOf } from './showRun.ts'
import { normalizeDecisionOnlyPartial } from './stepReceipts.ts'

/** The notices that the runs of a workspace leave open, the latest first. */
export function buildRoutineIssues(
  occurrences: RoutineOccurrence[],
  workspaceId: string,
  retirements: IssueRetirement[] = [],
  settled: SettledTarget[] = [],
): RoutineIssue[] {
  const runs = occurrences
    .filter((occurrence) => occurrence.workspaceId === workspaceId)
    .map(normalizeDecisionOnlyPartial)
    .sort(compareOccurrenceTime)
  const runsById = new Map(runs.map((run) => [run.occurrenceId, run]))
  const activeRuns = runs
    .filter(isActiveOccurrence)
    .map((run) => ({ run, accessScope: accessScopeKey(run) }))
  const retired = retirementTest(retirements.filter((one) => one.workspaceId === workspaceId))

  return groupEntries(new IssueEntries(runs, retired, settled).all())
    .map((issue) => {
      const source = runsById.get(issue.occurrenceId)
      if (!source) return issue
      const scope = accessScopeKey(source)
      const recovering = activeRuns
        .filter(({ run, accessScope }) => accessScope === scope && isRecovering(run, issue))
        .map(({ run }) => run)
      return narrowToOpenTargets(withRecovery(issue, recovering), source)
    })
    .sort((a, b) => Date.parse(b.lastSeenAt) - Date.parse(a.lastSeenAt))
}

/** When a run ended, or else began or was due. */
export function occurrenceTime({
  completedAt,
  startedAt,
  scheduledFor,
}: Pick<RoutineOccurrence, 'completedAt' | 'startedAt' | 'scheduledFor'>) {
  return completedAt ?? startedAt ?? scheduledFor
}

function compareOccurrenceTime(a: RoutineOccurrence, b: RoutineOccurrence) {
  // Runs of the same time are ordered by id, so the result doesn't depend on the order they came
  // in.
  return (
    Date.parse(occurrenceTime(a)) - Date.parse(occurrenceTime(b)) ||
    compareTexts(a.occurrenceId, b.occurrenceId)
  )
}

function retirementTest(retirements: IssueRetirement[]): IsRetired {
  const through = new Map<string, number>()
  for (const { routineId, scope, stepId, targetId, ...retirement } of retirements) {
    // The JSON form keeps the parts apart whatever characters they contain. Of several retirements
    // of one target, the latest time holds.
    const key = JSON.stringify([routineId, scope, stepId, targetId])
    const time = Date.parse(retirement.through)
    through.set(key, Math.max(time, through.get(key) ?? time))
  }
  return (routineId, scope, stepId, targetId, at) => {
    const time = through.get(JSON.stringify([routineId, scope, stepId, targetId]))
    // The limit is inclusive: a retirement through 01:00 hides a failure seen at 01:00, but not
    // one seen at 02:00.
    return time !== undefined && Date.parse(at) <= time
  }
}

function groupEntries(entries: IssueEntry[]) {
  const groups = new Map<string, IssueEntry[]>()
  for (const entry of entries) {
    const group = groups.get(entry.issue.id)
    if (group) group.push(entry)
    else groups.set(entry.issue.id, [entry])
  }
  return [...groups.values()].map(joinEntries)
}

function joinEntries(entries: IssueEntry[]): RoutineIssue {
  const issues = entries.map(({ issue }) => issue)
  // The latest entry supplies whatever isn't set below, such as the summary and the problem, and
  // its run becomes the source of the notice.
  const latest = issues.reduce((a, b) => (isLater(b.lastSeenAt, a.lastSeenAt) ? b : a))
  const first = issues.reduce((a, b) => (isLater(a.firstSeenAt, b.firstSeenAt) ? b : a))
  // Entries without a target stay out of the target lists but still count towards the times,
  // attempts and number of runs.
  const targets = entries.flatMap((entry) =>
    entry.targetId === null ? [] : [{ ...entry, targetId: entry.targetId }],
  )
  const byTarget = <Value>(read: (entry: (typeof targets)[number]) => Value) =>
    Object.fromEntries(targets.map((entry) => [entry.targetId, read(entry)]))
  // Run ids are united before they are counted: with a failing in run-1 and run-2 and b in run-1,
  // the count is 2, not 3.
  return {
    ...latest,
    firstSeenAt: first.firstSeenAt,
    retryable: issues.some(({ retryable }) => retryable),
    automaticRetryAttempts: Math.max(...issues.map((issue) => issue.automaticRetryAttempts ?? 0)),
    occurrenceCount: new Set(entries.flatMap(({ occurrenceIds }) => [...occurrenceIds])).size,
    targetIds: targets.map(({ targetId }) => targetId),
    targetFirstSeenAt: byTarget(({ issue }) => issue.firstSeenAt),
    targetLastSeenAt: byTarget(({ issue }) => issue.lastSeenAt),
    targetRecovery: byTarget(targetRecovery),
  }
}

function targetRecovery({
  issue,
  targetId,
  occurrenceIds,
}: IssueEntry & { targetId: string }): IssueTargetRecovery {
  const { problem, retryable, occurrenceId, automaticRetryAttempts = 0 } = issue
  // Without a list, automaticRetry is left out, which automaticRetryTargets doesn't take as a
  // refusal. A list that lacks this target becomes empty, and allowsAutomaticRetry then answers
  // false.
  const automatic = problem?.automaticRetryTargetIds?.filter((id) => id === targetId)
  return {
    attempts: automaticRetryAttempts,
    problem: problem ?? null,
    occurrenceIds: [...occurrenceIds],
    sourceOccurrenceId: occurrenceId,
    ...(problem &&
      automatic && {
        automaticRetry:
          retryable && allowsAutomaticRetry({ ...problem, automaticRetryTargetIds: automatic }),
      }),
  }
}

/** Whether an active run does again what an issue tells of. */
function isRecovering(run: RoutineOccurrence, issue: RoutineIssue) {
  const { retry, routineIds } = run
  if (!routineIds.includes(issue.routineId)) return false
  if (retry && retry.stepId !== issue.stepId) return false
  // A continued run already has outcomes for some targets, so only those it still has to do count.
  if (issue.targetIds.length && run.continuation?.targetOutcomes?.length) {
    return issue.targetIds.some((targetId) => worksOn(run, targetId))
  }
  // An ordinary run repeats the failed work only when nothing limits it to a part.
  if (!retry) return limitsOf(run).length === 0
  return (
    (!retry.targetIds.length && !issue.targetIds.length) ||
    issue.targetIds.some((targetId) => retry.targetIds.includes(targetId))
  )
}

/** Whether a target is among those that an active run still has to do. */
function worksOn({ continuation, retry, targetIds }: RoutineOccurrence, targetId: string) {
  // Checked first, because a target that has an outcome is no longer open in this run, even if the
  // retry names it.
  if (continuation?.targetOutcomes?.some((outcome) => outcome.targetId === targetId)) return false
  if (retry) return retry.targetIds.includes(targetId)
  return targetIds.length === 0 || targetIds.includes(targetId)
}

function withRecovery(issue: RoutineIssue, recovering: RoutineOccurrence[]): RoutineIssue {
  // The runs are sorted by time, so this is the earliest active one. Its due time is shown only if
  // it is an automatic retry.
  const [first] = recovering
  return {
    ...issue,
    recovering: recovering.length > 0,
    recoveryRunning: recovering.some(({ state }) => state === 'running'),
    recoveringTargetIds: issue.targetIds.filter((targetId) =>
      recovering.some((run) => worksOn(run, targetId)),
    ),
    automaticRetryAt: first?.retry?.automatic ? first.scheduledFor : null,
    ...(issue.targetIds.length > 0 && {
      automaticRetryAttempts: attemptsOfTargets(issue, issue.targetIds),
    }),
  }
}

/** The summary of a step counts all targets that failed; since then some may have been completed. */
function narrowToOpenTargets(issue: RoutineIssue, { stepReceipts }: RoutineOccurrence) {
  const failed = stepReceipts.find(({ stepId }) => stepId === issue.stepId)?.failedTargetIds ?? []
  // With a, b and c failed and only b open, the list is first widened to all three, so that
  // narrowIssueTargets sees it shrink and the summary says 1. A notice without targets isn't
  // widened.
  const hasFewer = issue.targetIds.length > 0 && failed.length > issue.targetIds.length
  return narrowIssueTargets(hasFewer ? { ...issue, targetIds: failed } : issue, issue.targetIds)
}
