import type { RoutineScheduler } from '../routines/scheduler/RoutineScheduler.ts'
import type { RoutineStore } from '../shared/node/routineStore/RoutineStoreOperations.ts'
import type {
  SetupHistoryRange,
  SetupJobKind,
  SetupJourney,
  SetupStartPhase,
  SetupTaskItem,
} from '../shared/records/setupJourney.ts'
import type { SystemClock } from '../shared/SystemClock.ts'
import type { SetupResources } from '../shared/setup/setupResources.ts'
import type { SetupPicture } from './SetupPicture.ts'
import type { SetupStateStore } from './SetupStateStore.ts'

type SetupScheduler = Pick<
  RoutineScheduler,
  'cancel' | 'enqueue' | 'pauseSetup' | 'queue' | 'requestPass' | 'retry'
>

/** Tells how far a start has come; fails when it is no longer wanted. */
export type ReportStartPhase = (phase: SetupStartPhase) => Promise<void>

/** What leading the user through the set-up takes. Most of it opens later. */
export interface SetupNeeds {
  workspaceId: string
  store: SetupStateStore
  clock: Pick<SystemClock, 'now'>
  timezone(): string
  /** Fails while there is none. */
  scheduler(): SetupScheduler
  /** Missing while routines can't be stored. */
  routines(): Pick<RoutineStore, 'occurrence' | 'query'> | undefined
  picture(): SetupPicture | undefined
  /** What brings in documents and conversations. */
  sources: {
    pause(): Promise<unknown>
    resume(): unknown
    /** Whether more of what the user has chosen is still to come. */
    isBringingIn(): boolean
    /** Whether anything runs that a pause has to wait for. */
    isRunning(): boolean
  }
  /** Checks the AI, and begins with the chosen sources. */
  prepareLearning(report: ReportStartPhase): Promise<void>
  resources(): Promise<SetupResources>
  /** Up to five tasks for the first day. */
  taskResults(): Promise<SetupTaskItem[]>
  /** Whether tasks may still be found in what was read of this time. */
  hasPendingTasks(range: SetupHistoryRange): Promise<boolean>
  /** Whether a job has anything to work on. */
  hasEvidence(kind: SetupJobKind): Promise<boolean>
  /** Another text whenever the user lets other accounts be read. */
  sourceRevision(): Promise<string>
  /** Learns of every stored change. */
  changed(journey: SetupJourney): void
}
