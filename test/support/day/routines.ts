/*
 * Builds one day in the life of the routines, with finished runs, a running and a waiting one, an
 * open issue and recommendations, and serves it as a table of answers keyed by request name. The
 * records are made once, when the module loads, and mostly take their times from `at`. Each call
 * of `routineAnswers` sets up its own preferences, recommendations and issue list, and the answers
 * that change something write to these. The answers that read look at the same state, so a
 * dismissed issue or a resolved recommendation shows in the next overview. The runs themselves are
 * shared between calls and are not changed here.
 */
import { ProductError } from '../../../src/shared/errors/ProductError.ts'
import type { MaintenanceDecision } from '../../../src/shared/records/maintenanceDecisions.ts'
import type { RoutineOccurrence } from '../../../src/shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../../src/shared/records/routineOverview.ts'
import type { RoutineProblem, StepReceipt } from '../../../src/shared/records/routineProgress.ts'
import type { RoutineId } from '../../../src/shared/records/routines.ts'
import { BuiltInRoutines, routineTitle } from '../../../src/shared/routines/BuiltInRoutines.ts'
import type { Answers } from '../AnswerTable.ts'
import { makeOccurrence, makePreference, makeStepReceipt } from '../routineRuns.ts'
import { at, claude, digest } from './facts.ts'

const workspaceId = 'workspace-1'

/** A run that ended after some minutes; `facts` tell what was different. */
function finishedRun(
  routineId: RoutineId,
  time: string,
  minutes: number,
  summary: string,
  facts: Partial<RoutineOccurrence> & { step?: Partial<StepReceipt> } = {},
): RoutineOccurrence {
  // `step` belongs to the receipt and the remaining facts to the occurrence, so they are parted
  // before either is spread. Both spreads come last in their object and therefore win over the
  // defaults, as `state: 'partial'` does over 'completed'.
  const { step, ...fields } = facts
  const startedAt = at(time)
  // A run from 'today 08:15' with 3 minutes gets 180,000 ms added and ends at 08:18.
  const completedAt = new Date(Date.parse(startedAt) + minutes * 60_000).toISOString()
  // The id joins routine and time, as in 'email-triage today 08:00', so one routine can't have two
  // runs with the same time text. `issue` names its run by such an id.
  return makeOccurrence({
    occurrenceId: `${routineId} ${time}`,
    workspaceId,
    routineIds: [routineId],
    scheduledFor: startedAt,
    state: 'completed',
    startedAt,
    completedAt,
    requestedProfile: claude,
    effectiveProfile: claude,
    message: summary,
    stepReceipts: [
      makeStepReceipt(routineId, {
        title: routineTitle(routineId),
        summary,
        startedAt,
        completedAt,
        ...step,
      }),
    ],
    ...fields,
  })
}

/**
 * Used by the receipt of the calendar run and by `issue`, so that both tell the same story.
 * `issue` adds its supervision to a copy.
 */
const signedOut: RoutineProblem = {
  code: 'source-unavailable',
  summary: 'Outlook Calendar asks for a new sign-in.',
  resolution: 'Sign in again. The other calendar is up to date.',
  action: 'connector-settings',
}

/**
 * Within a routine the newest run must come first, because `routineAnswers` takes the first match
 * as the latest result. Each built-in routine also needs at least one run here, since that lookup
 * asserts that it finds one.
 */
export const history: RoutineOccurrence[] = [
  finishedRun(
    'linkedin-content-pulse',
    'today 08:15',
    3,
    'Five posts and the followers were read.',
  ),
  finishedRun('linkedin-messages', 'today 08:00', 4, 'Three conversations were reviewed.'),
  finishedRun('email-triage', 'today 08:00', 2, 'Six conversations were reviewed.', {
    step: { counts: { reviewed: 6, needsAttention: 4 } },
  }),
  finishedRun('calendar-refresh', 'today 07:05', 1, 'One of two calendars is up to date.', {
    state: 'partial',
    attention: 'partial',
    step: {
      outcome: 'partial',
      retryable: true,
      issueCode: 'operation-failed',
      completedTargetIds: ['google-anna'],
      failedTargetIds: ['outlook-anna'],
      problem: signedOut,
    },
  }),
  finishedRun('working-picture', 'today 06:10', 1, 'Your priorities are ready.'),
  finishedRun('daily-briefing', 'today 06:00', 8, 'Three meetings are prepared.'),
  finishedRun('task-capture', 'today 05:00', 2, 'Three tasks were found.'),
  finishedRun('memory-tidy-daily', 'today 02:00', 1, 'Two links were repaired.'),
  finishedRun('email-triage', 'today-1 18:00', 1, 'Nothing new.'),
  finishedRun('daily-briefing', 'today-1 06:00', 10, 'The AI could not be reached.', {
    state: 'failed',
    attention: 'failure',
    step: { outcome: 'failed', issueCode: 'runtime-unavailable', retryable: true },
  }),
  finishedRun('memory-reconcile-weekly', 'sunday-7 03:00', 12, 'Forty notes were reviewed.', {
    attention: 'decision',
  }),
  finishedRun('memory-review-monthly', 'today-24 04:00', 25, 'A hundred notes were reviewed.'),
]

/**
 * The start is 40 seconds before the module loads, not before each request, so the run grows older
 * while the tests go on. The counts 9 and 14 stand in `progress` and in `work`, and 14 in the
 * message too; change them together.
 */
const running = makeOccurrence({
  occurrenceId: 'running',
  workspaceId,
  routineIds: ['email-triage'],
  state: 'running',
  scheduledFor: at('today 09:00'),
  startedAt: new Date(Date.now() - 40_000).toISOString(),
  requestedProfile: claude,
  effectiveProfile: claude,
  progress: {
    phase: 'reviewing',
    completed: 9,
    total: 14,
    currentStep: 'Review changed threads',
    message: 'Reviewing 14 conversations',
    work: { unit: 'threads', completed: 9, total: 14, scopeRevision: 'today' },
    checkpointAt: new Date().toISOString(),
  },
})
/**
 * Has no start, as it is still held back. The queue gives 'idle' as its reason, which has to fit
 * this state.
 */
const waiting = makeOccurrence({
  occurrenceId: 'waiting',
  workspaceId,
  routineIds: ['memory-tidy-daily'],
  state: 'waiting-for-idle',
  scheduledFor: at('today+1 02:00'),
})

/**
 * The occurrence id is the one that `finishedRun` makes for the calendar run, and the target is
 * the one that failed there. It was last seen at 07:06, when that run of one minute from 07:05
 * ended. Move the run and these values must move with it.
 */
const issue: RoutineIssue = {
  id: 'outlook-signed-out',
  workspaceId,
  routineId: 'calendar-refresh',
  stepId: 'calendar-refresh',
  occurrenceId: 'calendar-refresh today 07:05',
  code: 'operation-failed',
  summary: signedOut.summary,
  targetIds: ['outlook-anna'],
  retryable: true,
  firstSeenAt: at('today 05:06'),
  lastSeenAt: at('today 07:06'),
  occurrenceCount: 3,
  recovering: false,
  automaticRetryAt: null,
  problem: {
    ...signedOut,
    supervision: {
      incidentIds: ['outlook'],
      status: 'escalated',
      userActionRequired: true,
      materialImpact: 'authorization',
    },
  },
}

/**
 * The path serves as document id as well, and its digest is the revision in the evidence, in the
 * subject and in the proposed operation, so the three agree. The time 03:12 is the end of the
 * weekly run that began at 03:00 and took 12 minutes.
 */
const decision = (
  decisionId: string,
  title: string,
  recommendation: string,
  path: string,
): MaintenanceDecision => ({
  schemaVersion: 1,
  decisionId,
  workspaceId,
  occurrenceId: 'memory-reconcile-weekly',
  findingFingerprint: digest(decisionId),
  ruleId: 'routine.memory-reconcile-weekly.judgment',
  ruleVersion: 1,
  evidenceRevisions: [digest(path)],
  evidenceSubjects: [{ documentId: path, path, revision: digest(path) }],
  title,
  recommendation,
  proposedOperations: [
    {
      type: 'update-fields',
      documentId: path,
      expectedRevision: digest(path),
      fields: { status: 'completed' },
    },
  ],
  disposition: 'pending',
  userRationale: null,
  deferUntil: null,
  reopenedAt: null,
  supersedesDecisionId: null,
  createdAt: at('sunday-7 03:12'),
  updatedAt: at('sunday-7 03:12'),
  resolutionMutationIds: [],
  undoTokens: [],
  resolutionRepairReceiptId: null,
})

/**
 * Only a pattern: `routineAnswers` works on a copy, so these stay pending whatever a test
 * resolves.
 */
export const decisions = [
  decision(
    'close-fair',
    'Close the project “Furniture fair, spring”',
    'The fair has ended, and nothing has been added for ten weeks.',
    'Projects/Furniture fair, spring.md',
  ),
  decision(
    'close-showroom',
    'Close the project “Showroom in Malmö”',
    'The lease was cancelled, as your note of the board meeting says.',
    'Projects/Showroom in Malmö.md',
  ),
]

/** Routines whose switches work, and recommendations that can be answered. */
export function routineAnswers(): Answers {
  // Made anew for each table, because an update writes into these objects.
  const preferences = BuiltInRoutines.map(({ id, defaultSchedule }) =>
    makePreference({ workspaceId, routineId: id, schedule: defaultSchedule }),
  )
  // A deep copy, since resolving and undoing assign to the objects themselves. With a shallow one,
  // an answer given in one test would still be there in the next.
  const all = structuredClone(decisions)
  // Dismissing puts a new array in place of this one, so the shared `issue` object is left alone.
  let issues = [issue]
  // For 'email-triage' this finds the run of today 08:00, not the one of yesterday 18:00, which
  // stands further down.
  const latestResults = BuiltInRoutines.map(
    ({ id }) => history.find(({ routineIds }) => routineIds[0] === id)!,
  )
  // Worked out once per table. An hourly routine gets the next full hour: 09:20 UTC is rounded up
  // to 10:00, and exactly 10:00 stays 10:00. Any other frequency gets tomorrow at its local time.
  // The cast is needed because `Object.fromEntries` forgets which keys it was given.
  const nextOccurrences = Object.fromEntries(
    BuiltInRoutines.map(({ id, defaultSchedule }) => [
      id,
      defaultSchedule.frequency === 'hourly'
        ? new Date(Math.ceil(Date.now() / 3_600_000) * 3_600_000).toISOString()
        : at(`today+1 ${defaultSchedule.localTime}`),
    ]),
  ) as Record<RoutineId, string>
  // Returns the object in `all`, not a copy, so that callers can assign to it. For an unknown id
  // it throws before anything has been written.
  const find = (id: string) => {
    const found = all.find(({ decisionId }) => decisionId === id)
    if (found) return found
    throw new ProductError('not-found', 'This recommendation no longer exists.')
  }
  // Filters on each call, so the count in the overview and the prepared items follow every resolve
  // and undo.
  const pending = () => all.filter(({ disposition }) => disposition === 'pending')
  // What can change is given as a function, which reads `issues` and the rest at the time of the
  // request; a plain object would keep the first list. In the history and the decisions, an empty
  // filter list lets everything through.
  return {
    'routines.overview': () => ({
      issues,
      latestResults,
      definitions: [...BuiltInRoutines],
      preferences,
      active: [running, waiting],
      nextOccurrences,
      pendingDecisionCount: pending().length,
      attentionCount: issues.length,
      globallyPaused: false,
      maintenancePaused: false,
    }),
    'routines.queue': () => ({
      running: [running],
      queued: [{ occurrence: waiting, waitingReason: 'idle' }],
      checkedAt: new Date().toISOString(),
    }),
    'routines.preference.update': ({ routineId, ...patch }) => {
      // The routine must be one of the built-in ones; for another, `Object.assign` would throw on
      // undefined.
      const preference = preferences.find((each) => each.routineId === routineId)!
      // Fields that the patch doesn't name keep their value. The preference is changed in place,
      // which is how the overview comes to show it.
      return Object.assign(preference, patch, { updatedAt: new Date().toISOString() })
    },
    'routines.issue.dismiss': ({ issueId }) => {
      // An id that isn't in the list changes nothing and is still answered as dismissed.
      issues = issues.filter(({ id }) => id !== issueId)
      return { dismissed: true }
    },
    'routines.history': ({ routineIds, states, text }) => ({
      items: history.filter(
        (run) =>
          (!routineIds.length || routineIds.includes(run.routineIds[0]!)) &&
          (!states.length || states.includes(run.state)) &&
          run.message.toLowerCase().includes(text.toLowerCase()),
      ),
      nextCursor: null,
    }),
    'routines.occurrence': ({ occurrenceId }) =>
      [running, waiting, ...history].find((run) => run.occurrenceId === occurrenceId) ?? null,
    'routines.decisions': ({ dispositions }) => ({
      items: all.filter(
        ({ disposition }) => !dispositions.length || dispositions.includes(disposition),
      ),
      nextCursor: null,
    }),
    'routines.decision.resolve': ({ decisionId, disposition }) =>
      Object.assign(find(decisionId), { disposition, updatedAt: new Date().toISOString() }),
    'routines.decision.undo': ({ decisionId }) =>
      Object.assign(find(decisionId), { disposition: 'pending' }),
    'routines.decisions.prepare': () => ({
      workspaceId,
      items: pending().map(({ decisionId, title }) => ({
        decisionId,
        title,
        revision: digest(decisionId),
        ready: true,
        reason: null,
        action: 'memory-change' as const,
      })),
    }),
    'routines.storage.status': {
      revision: 1,
      state: 'ready',
      reason: null,
      problem: null,
      nextCheckAt: null,
    },
  }
}
