/*
 * Holds the fixed list of routines with their schedules, budgets and required capabilities, and
 * finds a routine's title by its ID. Each entry spreads a shared base from networkRoutine or
 * memoryRoutine and then adds its own fields, which would win over the base if they had the same
 * name. Entries built on networkRoutine name their own handler, while the memory entries share one
 * and differ by ID. The helpers stand below the list that calls them while the module loads; this
 * works because function declarations are hoisted, and would fail if they became const arrow
 * functions.
 */
import type { RoutineBudgets, RoutineDefinition, RoutineId } from '../records/routines.ts'

/** The routines that exist, in the order in which they are listed. */
export const BuiltInRoutines: readonly RoutineDefinition[] = [
  {
    ...networkRoutine('calendar-refresh'),
    handlerKind: 'calendar-refresh',
    title: 'Calendar Refresh',
    summary: 'Keep your calendar up to date across authorized accounts.',
    steps: ['Read calendar events', 'Update calendar'],
    defaultSchedule: { frequency: 'hourly', minute: 5 },
    defaultReasoningTier: 'low',
    budgets: budgets(10, 1000, 100, 0),
    requiredCapabilities: ['calendar.search'],
  },
  {
    ...networkRoutine('email-triage'),
    handlerKind: 'email-triage',
    title: 'Email triage',
    summary: 'Find email worth your attention.',
    steps: ['Check authorized accounts', 'Review changed threads', 'Save attention list'],
    defaultSchedule: { frequency: 'hourly', minute: 0 },
    defaultReasoningTier: 'medium',
    budgets: budgets(20, 300, 200, 0),
    requiredCapabilities: ['email.read', 'email.search'],
  },
  {
    ...memoryRoutine('memory-tidy-daily'),
    title: 'Daily Memory Tidy',
    summary:
      'Repair deterministic drift, review a bounded candidate queue, and purge expired trash.',
    steps: ['Memory Health checkpoint', 'Safe repairs', 'Candidate review', 'Trash retention'],
    defaultSchedule: { frequency: 'daily', localTime: '02:00' },
    defaultReasoningTier: 'low',
    budgets: budgets(15, 48, 0, 50),
    requiredCapabilities: ['memory.read', 'memory.maintain'],
  },
  {
    ...memoryRoutine('memory-reconcile-weekly'),
    title: 'Weekly Reconciliation',
    summary:
      'Compare important commitments and decisions with bounded memory and available mail evidence.',
    steps: ['Maintenance checkpoint', 'Compile dossier', 'Reconcile evidence', 'Record decisions'],
    defaultSchedule: { frequency: 'weekly', weekday: 7, localTime: '03:00' },
    defaultReasoningTier: 'medium',
    budgets: budgets(20, 50, 100, 50),
    requiredCapabilities: ['memory.read', 'mail.read.optional'],
  },
  {
    ...memoryRoutine('memory-review-monthly'),
    title: 'Monthly Memory Review',
    summary:
      'Review stale, contradictory, duplicate, and unresolved memory while preserving ambiguous choices for you.',
    steps: [
      'Maintenance checkpoint',
      'Compile review dossier',
      'Evidence review',
      'Decision inbox',
    ],
    defaultSchedule: { frequency: 'monthly', weekday: 7, weekOfMonth: 1, localTime: '04:00' },
    defaultReasoningTier: 'high',
    budgets: budgets(30, 100, 0, 50),
    requiredCapabilities: ['memory.read', 'memory.maintain'],
  },
  {
    ...networkRoutine('task-capture'),
    handlerKind: 'task-capture',
    title: 'Task Capture',
    summary: 'Check authorized sources for new commitments and review items.',
    steps: ['Check sources', 'Verify evidence', 'Reconcile tasks'],
    defaultSchedule: { frequency: 'daily', localTime: '05:00' },
    defaultReasoningTier: 'medium',
    budgets: budgets(30, 200, 200, 200),
    requiredCapabilities: ['memory.read', 'connectors.read.optional'],
  },
  {
    ...networkRoutine('daily-briefing'),
    handlerKind: 'daily-briefing',
    title: 'Daily Briefing',
    summary: 'Prepare your day and brief you on upcoming external meetings.',
    steps: ['Review your day', 'Prepare meeting briefs', 'Verify sources'],
    defaultSchedule: { frequency: 'daily', localTime: '06:00' },
    defaultReasoningTier: 'medium',
    budgets: budgets(30, 50, 200, 0),
    requiredCapabilities: ['memory.read', 'calendar.read.optional', 'mail.read.optional'],
  },
  {
    ...networkRoutine('working-picture'),
    handlerKind: 'working-picture',
    title: 'Priorities',
    summary: 'Keep your priorities grounded in your current work.',
    steps: ['Read settled sources', 'Prepare priorities', 'Save priorities'],
    defaultSchedule: { frequency: 'daily', localTime: '06:10' },
    defaultReasoningTier: 'medium',
    budgets: budgets(10, 20, 0, 1),
    requiredCapabilities: [],
  },
  {
    ...networkRoutine('linkedin-content-pulse'),
    handlerKind: 'linkedin-content-pulse',
    title: 'LinkedIn Diriruz Odero',
    summary: 'Track your published posts and follower trends without posting anything.',
    steps: ['Verify LinkedIn account', 'Read content analytics', 'Save trends and insight'],
    defaultSchedule: { frequency: 'daily', localTime: '08:15' },
    defaultReasoningTier: 'medium',
    budgets: budgets(10, 5, 100, 0),
    requiredCapabilities: [],
  },
  {
    ...networkRoutine('linkedin-messages'),
    handlerKind: 'linkedin-messages',
    title: 'LinkedIn Messages',
    summary: 'Review LinkedIn messages and follow-ups without sending anything.',
    steps: ['Verify LinkedIn account', 'Read changed conversations', 'Review and save suggestions'],
    defaultSchedule: { frequency: 'weekdays', localTime: '08:00' },
    defaultReasoningTier: 'medium',
    budgets: budgets(10, 8, 100, 0),
    requiredCapabilities: [],
  },
]

/**
 * Searches the list by ID, so a title is changed in one place only, in its entry. The title need
 * not resemble the ID: 'working-picture' gives 'Priorities'.
 */
export function routineTitle(routineId: RoutineId) {
  // An ID without an entry gets a general word, so callers always receive a string and need not
  // handle a missing routine.
  return BuiltInRoutines.find(({ id }) => id === routineId)?.title ?? 'Routine'
}

/**
 * The base of every entry, directly or through memoryRoutine. It leaves out handlerKind, so an
 * entry that spreads it directly has to set its own.
 */
function networkRoutine(id: RoutineId) {
  // The const assertion keeps values such as 'capacity' and 1 as literal types; without it they
  // would widen to string and number, which a field with a narrower type does not accept.
  return {
    schemaVersion: 1,
    id,
    version: 1,
    executionPolicy: 'capacity',
    requiresNetwork: true,
  } as const
}

/**
 * Builds on the network base, so memory routines also require the network. For 'memory-tidy-daily'
 * the result keeps schemaVersion 1 but has version 2 and the policy 'idle'.
 */
function memoryRoutine(id: RoutineId) {
  // The spread has to come first: placed after the other fields, it would put back version 1 and
  // 'capacity'.
  return {
    ...networkRoutine(id),
    version: 2,
    handlerKind: 'memory-maintenance',
    executionPolicy: 'idle',
  } as const
}

/** The minutes of one run, and the most targets, connector reads and memory changes in it. */
function budgets(
  maximumDurationMinutes: number,
  maximumTargets: number,
  maximumConnectorReads: number,
  maximumMemoryMutations: number,
): RoutineBudgets {
  // Gives the positional numbers their names: budgets(15, 48, 0, 50) allows 15 minutes, 48
  // targets, no connector reads and 50 memory changes. All four are plain numbers, so the compiler
  // does not notice two that are swapped.
  return {
    maximumDurationMinutes,
    maximumTargets,
    maximumConnectorReads,
    maximumMemoryMutations,
  }
}
