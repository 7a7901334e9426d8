import { isDeepStrictEqual } from 'node:util'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { AwakeTime } from '../schedule/AwakeTime.ts'
import type { Faults } from './Faults.ts'
import type { Interruptions } from './Interruptions.ts'
import type { RoutineSettings } from './RoutineSettings.ts'
import type { SchedulerNeeds } from './SchedulerNeeds.ts'
import type { Turn } from './Turn.ts'
import type { WorkQueue } from './WorkQueue.ts'

/** What the parts of the scheduler share. */
export interface Scheduling extends SchedulerNeeds {
  isReady: NonNullable<SchedulerNeeds['isReady']>
  isReadyForFirstRun: NonNullable<SchedulerNeeds['isReadyForFirstRun']>
  settings: RoutineSettings
  queue: WorkQueue
  faults: Faults
  interruptions: Interruptions
  awake: AwakeTime
  /** The times that come again after a wrong clock, once the results from then are forgotten. */
  repeated?: AwakeTime['repeated']
  /** The runs whose turn lasts, by their id: one, or two of the setup. */
  turns: Map<string, Turn>
  /** Tells the listeners how far a run has come that nobody works on any more. */
  announce(run: RoutineOccurrence): void
  /** Runs that had a turn and did nothing in it: they wait for the next regular pass. */
  resting: Set<string>
  /** By the monotonic clock: when old runs were last deleted. */
  prunedAtMs: number | null
  /** Names the circumstances in which no retry was left to plan; null after any other pass. */
  plannedFor: string | null
  /**
   * `working`: routines run. `paused`: the user may ask for runs, which wait. `held`: nothing may be
   * stored, as the workspace is being replaced.
   */
  mode: 'working' | 'paused' | 'held'
}

/** Saves a run unless it stays as it was: each write makes every open screen read again. */
export async function saveChange(
  { store }: Pick<Scheduling, 'store'>,
  before: RoutineOccurrence,
  run: RoutineOccurrence,
) {
  if (!isDeepStrictEqual(before, run)) await store.recordOccurrence(run)
}
