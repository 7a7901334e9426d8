import type { CapacityLease } from '../../runtime/registry/AiCapacityArbiter.ts'
import type { RuntimeRegistry } from '../../runtime/registry/RuntimeRegistry.ts'
import type { StageRetries } from '../../runtime/stages/stageBudgets.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type {
  BriefingEvidence,
  BriefingMeeting,
  BriefingSnapshot,
  BriefingSource,
  BriefingStage,
} from '../../shared/records/briefing.ts'
import type { RunCommunication } from '../../shared/records/communication.ts'
import type { RunExternalAccount } from '../../shared/records/externalAccounts.ts'
import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import type { RunConfiguration, RunProfile } from '../../shared/records/runProfiles.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type {
  BriefingCalendarReader,
  CalendarExecution,
  CalendarRecovery,
} from '../calendar/BriefingCalendarReader.ts'
import type { BriefingCalendarCoverage } from '../calendar/calendarCoverage.ts'
import type { BriefingEvidenceBundle } from '../evidence/BriefingEvidenceCollector.ts'
import type { RunObservation } from '../evidence/ObservedReads.ts'
import type { KnownNames } from '../knownNames.ts'
import type { StageCheckpoints } from './BriefingStageStore.ts'
import type { GenerationTroubles } from './GenerationTroubles.ts'
import type { RunObservations } from './RunObservations.ts'

export interface GeneratorNeeds {
  runtime: Pick<RuntimeRegistry, 'connection' | 'start' | 'cancel'>
  workspaceId: string
  workspacePath: string
  clock: Pick<SystemClock, 'now'>
  calendar: Pick<BriefingCalendarReader, 'read'>
  connectorAccess(profile: RunProfile): Promise<ConnectorAccess>
  /** What the connectors have told a run. */
  connectorObservation(runId: string): RunObservation
  restoreSources(sources: readonly BriefingSource[]): void
  /** A place for a second meeting beside the first; null when there is none. */
  acquireExtraMeeting(profile: RunProfile): Promise<CapacityLease | null>
  communication(): Promise<RunCommunication>
  /** How people are called whom a calendar lists by these addresses. */
  names(addresses: readonly string[], profile: RunProfile): Promise<KnownNames>
}

export interface ConnectorAccess {
  allowedConnectorTools: string[]
  externalAccounts: RunExternalAccount[]
}

/** One attempt at the briefing of a date, which may take several calls. */
export interface BriefingAttempt {
  /** The run of the routine. */
  occurrenceId: string
}

export interface GenerationRequest {
  evidence: BriefingEvidenceBundle
  /** The earlier briefs of the date. */
  previous: Pick<BriefingSnapshot, 'meetings' | 'evidence'> | null
  /** Prepare every meeting afresh. */
  rebuild: boolean
  runProfile: RunProfile
  signal: AbortSignal
  /** Missing when no routine asks. */
  execution?: CalendarExecution
  attempt?: BriefingAttempt
  calendarRecovery?: CalendarRecovery
  /** The item in its source's own words; null when nothing proves it. */
  verifyEvidence(item: BriefingEvidence): Promise<BriefingEvidence | null>
  /** Saves a finished meeting; answers the evidence that it keeps. */
  onMeetingGenerated(meeting: GeneratedMeeting): Promise<BriefingEvidence[]>
  onCalendarCollected?(work: BriefingCalendarCoverage): void
  /** The AI has finished something that no later turn does again. */
  onStageFinished?(): void
}

export interface GeneratedMeeting {
  meeting: BriefingMeeting
  /** What it cites. */
  evidence: BriefingEvidence[]
  completed: number
  total: number
  /** The earlier brief still holds. */
  reused: boolean
}

export interface BriefingGenerationResult {
  meetings: BriefingMeeting[]
  evidence: BriefingEvidence[]
  calendarReadObserved: boolean
  effectiveProfile: RunProfile
  fallbackReason: string | null
  /** Why it isn't the whole truth, in sentences for the user. */
  partialReason: string | null
  /** Some meeting or its mail has to be looked at again. */
  analysisRetryRequired: boolean
  runtimeProblem?: RoutineProblem
  calendarWork: BriefingCalendarCoverage
}

/** One briefing that is being made: all that its stages share. */
export interface Generation {
  needs: GeneratorNeeds
  request: GenerationRequest
  /** When it began: up to then, its sources count as read. */
  startedAt: string
  observations: RunObservations
  checkpoints: StageCheckpoints
  access: ConnectorAccess
  communication: RunCommunication
  configuration: RunConfiguration
  /** Identity of all on which a brief depends besides its meeting. */
  scope: string
  retries: StageRetries
  /** By which the connectors' failures of one run are counted. */
  recoveryScope: string
  troubles: GenerationTroubles
}

/** Under which a stage saves its progress. Changes with all on which its answer rests. */
export function stageKey(
  { needs, scope, configuration }: Generation,
  stage: BriefingStage,
  parts: unknown,
) {
  const { workspaceId } = needs
  return sha256Hex(JSON.stringify([workspaceId, scope, configuration.effective, stage, parts]))
}

/** To be asked after each wait: the user may have stopped the run, or another turn has taken over. */
export async function assertCurrent({
  signal,
  execution,
}: Pick<GenerationRequest, 'signal' | 'execution'>) {
  signal.throwIfAborted()
  await execution?.commitGuard?.assertCurrent()
  signal.throwIfAborted()
}
