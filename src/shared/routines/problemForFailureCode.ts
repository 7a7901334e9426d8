/*
 * Turns a routine's failure code into the summary, resolution and action that the user reads. A
 * lookup goes down one ordered table, takes the first entry whose codes hold the failure code and
 * whose routines, if it names some, hold the routine, and otherwise uses a general problem.
 * Entries limited to some routines stand before the general entry for the same codes; moved below
 * it, they would not be reached. The failure code and the resulting `code` are separate
 * vocabularies: 'timeout' stays 'timeout', but 'usage-exhausted' becomes 'run-limit'.
 */
import { providerDisplayName } from '../records/aiProviders.ts'
import type { RoutineProblem } from '../records/routineProgress.ts'
import type { RoutineId } from '../records/routines.ts'
import { routineTitle } from './BuiltInRoutines.ts'

/** The user's words for a failure; work that is `retryable` can go on where it stopped. */
export function problemForFailureCode(
  routineId: RoutineId,
  failureCode: string | null | undefined,
  retryable = false,
  providerId = 'anthropic',
): RoutineProblem {
  // The keys carry their braces because the replacement below looks up the whole match, '{title}'
  // and not 'title'. A new placeholder needs its entry here, written the same way and with word
  // characters only between the braces, or the pattern will not find it.
  const names: Record<string, string> = {
    '{title}': routineTitle(routineId),
    '{provider}': providerDisplayName(providerId),
  }
  // `codes` and `only` serve the search alone and are taken off, so that the rest can be spread
  // into a RoutineProblem. Codes are compared as whole strings in arrays, so a word such as
  // 'constructor' finds nothing. A missing code ends at `unknownProblem`, and so does a code whose
  // entries are all for other routines: 'repair-failed' with 'task-capture' meets the memory
  // entry, fails its `only` and comes out as 'unknown'.
  const {
    codes: _,
    only: __,
    ...problem
  } = problemTexts.find(
    ({ codes, only }) => codes.includes(failureCode ?? '') && (!only || only.includes(routineId)),
  ) ?? unknownProblem
  // The default action stands before the spread, so an entry's own `action` wins: with `retryable`
  // true 'storage-full' gives 'retry', but 'authentication' gives 'ai-settings' either way. The
  // summary stands after the spread, which would otherwise put back the text with its
  // placeholders. Only the summary is filled in, so a resolution must not contain placeholders.
  // The function form of `replace` inserts a name literally, even one with a `$` in it, and leaves
  // an unlisted placeholder as it was written.
  return {
    action: retryable ? 'retry' : 'run-again',
    ...problem,
    summary: problem.summary.replace(/\{\w+\}/g, (name) => names[name] ?? name),
  }
}

/** The user's way back to a source that routines may not read. */
export const readAccessProblem = {
  code: 'permission-blocked',
  resolution:
    'Check Read access and paused connections for the affected account in Tools & Connectors.',
  action: 'connector-settings',
} as const

/** Without an action the user can retry or run again; without `automaticRetry` the code decides. */
interface ProblemText
  extends Pick<RoutineProblem, 'code' | 'summary' | 'resolution'>,
    Partial<Pick<RoutineProblem, 'action' | 'automaticRetry' | 'connectorSection'>> {
  /** The failures that it tells of. */
  codes: string[]
  /** The routines that it holds for; absent: all. */
  only?: RoutineId[]
}

/**
 * Entries whose words speak of memory records, memory changes or Memory Health are limited to
 * these routines. Another routine that fails with 'invalid-evidence' gets the general entry
 * further down, but 'operation-failed', 'review-operation-unsafe' and 'repair-failed' have no
 * general entry and give it 'unknown'. A further routine that reviews the memory has to be added
 * here to get these words.
 */
const memoryRoutines: RoutineId[] = [
  'memory-tidy-daily',
  'memory-reconcile-weekly',
  'memory-review-monthly',
]
/**
 * Two entries share this list: 'task-capture' gets the one about a task list, other routines the
 * one after it. Both give the code 'invalid-output', so the names are no longer told apart in the
 * result. 'structured-output-missing' and 'structured-output-retries-exhausted' stay out of the
 * list because they have summaries of their own, although they lead to the same code.
 */
const unusableOutput = [
  'invalid-agent-output',
  'invalid-structured-output',
  'review-output-invalid',
  'validation-failed',
  'invalid-output',
]
/**
 * Shared by two entries that both give 'invalid-evidence'. A memory routine gets the first, which
 * speaks of a review and its records; for 'daily-briefing' the search passes over that one and
 * shows 'The result of Daily Briefing could not be verified'.
 */
const unprovedResult = ['invalid-evidence', 'review-evidence-invalid']
/**
 * Shared by the two LinkedIn entries and the general one after them. Those two routines need
 * browser access, so each has an entry that names it in `only` and again as `connectorSection`;
 * other routines are sent to the read access of Mail or Calendar. The general entry leaves
 * `automaticRetry` open, while the LinkedIn entries forbid it.
 */
const missingSource = ['no-authorized-sources', 'source-unavailable']
/**
 * For structured output that did not arrive or could not be formatted. The words are fixed:
 * `retryable` changes only the action shown beside them.
 */
const newResult = 'Run again to request a new result. No settings change is needed.'
/**
 * For a result that arrived but was unusable. Both entries of `unusableOutput` take it, so for the
 * user they differ in their summary alone.
 */
const anotherResult = 'Try again to request a new result. No settings change is needed.'

/**
 * Stands outside the table, without codes, because it is reached only when the search finds
 * nothing. Its code 'unknown' is a signal as well: `routineProblemForFailure` takes it as leave to
 * try the codes of source reads, so a more particular code here would cut off that second lookup.
 */
const unknownProblem: ProblemText = {
  codes: [],
  code: 'unknown',
  summary: '{title} could not finish',
  resolution: 'Run again to retry the unfinished work.',
}

/** Ordered: the first that fits is shown. */
const problemTexts: ProblemText[] = [
  {
    codes: ['service-delayed'],
    code: 'service-delayed',
    summary: '{title} is delayed',
    resolution: 'Work is continuing automatically. Saved results remain available.',
    action: 'retry',
    automaticRetry: false,
  },
  {
    codes: ['integrity', 'uncertain-outcome'],
    code: 'integrity',
    summary: 'Saved work needs integrity recovery',
    resolution: 'Saved results are kept. Report this issue to recover the affected work.',
    action: 'report-problem',
    automaticRetry: false,
  },
  {
    codes: ['workspace-busy'],
    code: 'storage-busy',
    summary: '{title} is waiting to save its progress',
    resolution:
      'Another change is being saved. Try again shortly to finish the remaining work. Previously saved results are kept.',
    automaticRetry: false,
  },
  {
    codes: ['storage-full'],
    code: 'storage-full',
    summary: '{title} could not save its progress',
    resolution: 'Free some disk space, then run again. Previously saved results are kept.',
    automaticRetry: false,
  },
  {
    codes: ['storage-busy'],
    code: 'storage-busy',
    summary: '{title} could not save its progress',
    resolution:
      'The workspace file could not be replaced after several attempts. Close any app holding it open, check that the folder is writable, then run again. Previously saved results are kept.',
    automaticRetry: false,
  },
  {
    codes: ['storage-unavailable'],
    code: 'storage-unavailable',
    summary: '{title} could not save its progress',
    resolution:
      'Make sure the workspace folder is available and writable, then run again. Previously saved results are kept.',
    automaticRetry: false,
  },
  {
    codes: ['invalid-request'],
    code: 'invalid-request',
    summary: '{provider} could not accept the {title} request',
    resolution: 'Tavrin sent an unsupported request. Check for an app update before trying again.',
    action: 'run-again',
    automaticRetry: false,
  },
  {
    codes: ['structured-output-missing'],
    code: 'invalid-output',
    summary: "{title} did not receive {provider}'s result",
    resolution: newResult,
  },
  {
    codes: ['structured-output-retries-exhausted'],
    code: 'invalid-output',
    summary: '{title} could not finish formatting its result',
    resolution: newResult,
  },
  {
    codes: unusableOutput,
    only: ['task-capture'],
    code: 'invalid-output',
    summary: '{provider} returned an unusable task list',
    resolution: anotherResult,
  },
  {
    codes: unusableOutput,
    code: 'invalid-output',
    summary: '{title} received an unusable AI result',
    resolution: anotherResult,
  },
  {
    codes: unprovedResult,
    only: memoryRoutines,
    code: 'invalid-evidence',
    summary: 'The review used evidence that could not be verified',
    resolution: 'Retry the review using the current memory records.',
  },
  {
    codes: unprovedResult,
    code: 'invalid-evidence',
    summary: 'The result of {title} could not be verified',
    resolution: 'Saved results are kept. Try again to finish the remaining work.',
  },
  {
    codes: ['review-sources-changed'],
    code: 'incomplete-coverage',
    summary: 'A memory recommendation needs updated records',
    resolution: 'Retry the unfinished review using the latest records. Completed changes are kept.',
    automaticRetry: true,
  },
  {
    codes: ['operation-failed'],
    only: memoryRoutines,
    code: 'unknown',
    summary: 'A memory change could not be applied',
    resolution:
      'Saved changes are kept. Review the run details before retrying the unfinished work. If it still fails, report the problem.',
    automaticRetry: false,
  },
  {
    codes: ['review-operation-unsafe'],
    only: memoryRoutines,
    code: 'unsafe-change',
    summary: 'The review did not produce a safe memory change',
    resolution: 'Retry the unfinished review to request a new, supported change.',
  },
  {
    codes: ['repair-failed'],
    only: memoryRoutines,
    code: 'repair-failed',
    summary: 'A Memory Health repair could not be completed',
    resolution: 'Open Memory Health to review the affected records and repair details.',
    action: 'memory-health',
  },
  ...(['linkedin-messages', 'linkedin-content-pulse'] as const).map(
    (routineId): ProblemText => ({
      codes: missingSource,
      only: [routineId],
      code: 'source-unavailable',
      summary: '{title} needs browser access',
      resolution:
        "Check the selected provider's Browser research permission and LinkedIn account in Tools & Connectors, then retry unfinished work.",
      action: 'connector-settings',
      connectorSection: routineId,
      automaticRetry: false,
    }),
  ),
  {
    codes: missingSource,
    code: 'source-unavailable',
    summary: '{title} has no readable source',
    resolution:
      'Enable Read access for the required Mail or Calendar account in Tools & Connectors, then run again.',
    action: 'connector-settings',
  },
  {
    codes: ['connector-unavailable'],
    code: 'source-unavailable',
    summary: "{title} could not find the connected account's tools",
    resolution: 'Refresh connections in Tools & Connectors, then retry the unfinished work.',
    action: 'connector-settings',
    automaticRetry: false,
  },
  {
    codes: ['runtime-unavailable'],
    code: 'ai-unavailable',
    summary: '{title} could not reach {provider}',
    resolution: 'Check the AI connection in Settings, then try again.',
    action: 'ai-settings',
    automaticRetry: true,
  },
  {
    codes: ['authentication'],
    code: 'ai-unavailable',
    summary: '{title} needs {provider} sign-in',
    resolution: 'Sign in through AI settings, then try again.',
    action: 'ai-settings',
    automaticRetry: false,
  },
  {
    codes: ['network'],
    code: 'interrupted',
    summary: '{title} lost its connection to {provider}',
    resolution: 'Try again when the connection is available.',
  },
  {
    codes: ['usage-exhausted'],
    code: 'run-limit',
    summary: "{title} reached {provider}'s usage limit",
    resolution: 'Try again when your AI usage allowance resets.',
    automaticRetry: false,
  },
  {
    codes: ['runtime-failed', 'provider'],
    code: 'interrupted',
    summary: '{provider} stopped before {title} finished',
    resolution: "Run again. If it repeats, check the new run's technical details.",
  },
  {
    codes: ['policy-blocked'],
    only: ['calendar-refresh'],
    ...readAccessProblem,
    resolution:
      'Check Calendar Read access and paused connections for the affected account in Tools & Connectors.',
    summary: 'Calendar read access needs attention',
  },
  {
    codes: ['policy-blocked'],
    code: 'permission-blocked',
    summary: '{title} was blocked by a permission or pause',
    resolution: 'Review standing authority and paused capabilities, then try again.',
    action: 'authority-settings',
  },
  {
    codes: ['runtime-capacity'],
    code: 'capacity',
    summary: '{provider} was busy',
    resolution: 'Try again when the current AI work finishes.',
  },
  {
    codes: ['timeout'],
    code: 'timeout',
    summary: '{title} ran out of time',
    resolution: 'Try again to finish the remaining work.',
  },
  {
    codes: ['budget-reached'],
    code: 'run-limit',
    summary: '{title} reached its run limit',
    resolution: 'Run again to continue the unfinished work in a new run.',
  },
  {
    codes: ['incomplete-coverage'],
    code: 'incomplete-coverage',
    summary: '{title} did not finish checking all sources',
    resolution: "Retry the unfinished work. If it repeats, review the new run's details.",
  },
  {
    codes: ['interrupted'],
    code: 'interrupted',
    summary: '{title} was interrupted',
    resolution: 'Run again to finish the check.',
  },
  {
    // By the user, who didn't want it to go on.
    codes: ['cancelled'],
    code: 'interrupted',
    summary: '{title} was interrupted',
    resolution: 'Run again to finish the check.',
    automaticRetry: false,
  },
]
