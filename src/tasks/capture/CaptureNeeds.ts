import type { RoutineExecutionContext } from '../../routines/handlers/RoutineHandler.ts'
import type { AiStageRegistry } from '../../runtime/stages/runAiStage.ts'
import type { StageBudget } from '../../runtime/stages/stageBudgets.ts'
import type { CaptureEvidence } from '../../shared/records/captureEvidence.ts'
import type { RoutineHistoryRange } from '../../shared/records/routineProgress.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { DailyParticipantIndex } from '../DailyParticipantIndex.ts'
import type { TaskSuggestions } from '../suggestions/TaskSuggestions.ts'
import type { TaskService } from '../TaskService.ts'
import type { CaptureFiles } from './CaptureFiles.ts'
import type { ConnectorReads } from './evidence/ConnectorReads.ts'
import type { SetupEvidenceProgress } from './evidence/SetupEvidenceProgress.ts'
import type { TaskCaptureSourceCollector } from './evidence/TaskCaptureSourceCollector.ts'

/** Evidence that lies in the workspace already. */
export interface LocalEvidenceSource {
  available(): Promise<boolean>
  collect(request: RoutineHistoryRange & { signal?: AbortSignal }): Promise<CaptureEvidence[]>
}

/** What the set-up has gathered of earlier times. */
export interface SetupEvidence extends LocalEvidenceSource {
  /** Another one whenever the range may hold something else; null while that can't be said. */
  revision?(range: RoutineHistoryRange): Promise<string | null>
  /** The same, and true at the moment of its answer. */
  currentRevision?(range: RoutineHistoryRange): Promise<string | null>
}

/** By whom "I" is meant. */
export interface CaptureUser {
  name: string | null
  addresses: string[]
}

export interface CaptureNeeds {
  workspaceId: string
  workspacePath: string
  clock: SystemClock
  timezone(): string
  files: CaptureFiles
  tasks: Pick<TaskService, 'preferences' | 'searchForConversation'>
  suggestions: Pick<TaskSuggestions, 'promoteCandidates'>
  registry: AiStageRegistry
  participants: DailyParticipantIndex
  user(profile: RunProfile | undefined): Promise<CaptureUser>
  /** Names the accounts that may be read, and what may be read there. */
  authorityKey(profile: RunProfile | undefined): Promise<string>
  localSources: LocalEvidenceSource[]
  setupEvidence(): SetupEvidence | undefined
  setupProgress: SetupEvidenceProgress
  /** Without it, runs read the sources. */
  collector?: Pick<TaskCaptureSourceCollector, 'collect'>
  reads: ConnectorReads
  /** The tools by which such runs read. */
  allowedConnectorTools(profile: RunProfile | undefined): Promise<string[]>
  /** A place for a pass that no routine has asked for; null when there is none. */
  acquireLease(): Promise<{ release(): void } | null>
  /** Gets the new task; null when others have changed. */
  changed(obligationId: string | null): void
  acceptedAutomatically(obligationIds: string[]): void
}

/** What a pass may do. Outside a routine nothing is saved between its steps. */
export type CaptureExecution = StageBudget & Partial<RoutineExecutionContext>
