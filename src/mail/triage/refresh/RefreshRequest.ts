import type {
  RoutineExecutionContext,
  RoutineHandlerRequest,
} from '../../../routines/handlers/RoutineHandler.ts'
import type { MailSourceFailure } from '../../../shared/errors/sourceFailure.ts'
import type { MailAccount, MailSourceState } from '../../../shared/records/emailTriage.ts'
import type { RoutineProblem, RoutineProgress } from '../../../shared/records/routineProgress.ts'
import type { RunConfiguration } from '../../../shared/records/runProfiles.ts'
import type { SourceObservation } from '../../../shared/records/sources.ts'

type Supervised = 'commitGuard' | 'sourceOperation' | 'acquisitionScopes' | 'dependencies'

/** One turn of a check. */
export interface RefreshRequest
  extends Pick<RoutineHandlerRequest, 'runProfile' | 'signal' | 'historyRange'> {
  execution: Pick<RoutineExecutionContext, 'deadlineAt' | 'now' | 'retries' | 'recoveryStrategy'> &
    Partial<Pick<RoutineExecutionContext, Supervised>>
  /** Accounts and single pieces of unfinished work; empty: everything. */
  targetIds: readonly string[]
  /** What has failed in earlier turns of the same check isn't tried again in it. */
  failedTargetIds: readonly string[]
  /** The set-up that waits for this check. */
  setupJourneyId?: string
  /** How many threads a check lists, shared among its accounts. */
  maximumThreads?: number
  onAccount?(position: number, count: number): void
  onProgress?(progress: RefreshProgress): void
  onConfiguration?(configuration: RunConfiguration): void
}

export interface RefreshProgress {
  phase: 'collecting' | 'generating' | 'persisting'
  message: string
  work: NonNullable<RoutineProgress['work']>
}

/** Why a target isn't done; of those without a known account only the problem is known. */
export interface TargetFailure {
  failure?: MailSourceFailure
  problem?: RoutineProblem
}

export interface RefreshResult {
  /** For the next turn; empty at the end of the check. */
  remainingTargetIds: string[]
  completedTargetIds: string[]
  failed: Map<string, TargetFailure>
  accounts: number
  classified: number
  sourceState: MailSourceState
  sourceObservations: SourceObservation[]
}

/** What a turn does in one mailbox. */
export interface AccountWork {
  account: MailAccount
  identity: string
  /** Everything that is due, not only single pieces of work. */
  isWhole: boolean
  /** The targets that are about this mailbox. */
  targetIds: readonly string[]
  /** Among the mailboxes with which the check began. */
  position: number
  count: number
}
