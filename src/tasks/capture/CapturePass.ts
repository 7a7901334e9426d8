import { randomUUID } from 'node:crypto'
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { type AiStageOptions, runAiStage } from '../../runtime/stages/runAiStage.ts'
import {
  AgentRunBudgets,
  hasTimeFor,
  remainingTime,
  timeLeft,
} from '../../runtime/stages/stageBudgets.ts'
import { localDateContext } from '../../shared/localDateContext.ts'
import { LongWork } from '../../shared/node/LongWork.ts'
import type { RoutineHistoryRange } from '../../shared/records/routineProgress.ts'
import type { RunConfiguration, RunProfile } from '../../shared/records/runProfiles.ts'
import type { RunAttachment } from '../../shared/records/runRequests.ts'
import type { CaptureExecution, CaptureNeeds } from './CaptureNeeds.ts'
import type { CaptureObservation, CollectionSummary } from './captureRecords.ts'
import { CooperativeSerializer } from './staging/CooperativeSerializer.ts'
import { jsonDigest } from './staging/jsonDigest.ts'
import { SourceRecordSnapshotStore } from './staging/SourceRecordSnapshotStore.ts'
import { TaskCaptureContinuation } from './TaskCaptureContinuation.ts'

export interface PassRequest {
  /** What has started it, for the prompt. */
  trigger: string
  /** Reads this history, whose tasks are only suggested. */
  historyRange: RoutineHistoryRange | null
  /** Reads what the set-up has gathered. */
  setup: boolean
  /** The range of the turn before. */
  continuationRange: RoutineHistoryRange | null
  isRoutine: boolean
  profile?: RunProfile
}

interface PassGiven {
  needs: CaptureNeeds
  request: PassRequest
  signal: AbortSignal
  execution: CaptureExecution
}

type Question = Pick<AiStageOptions, 'prompt' | 'outputSchema'> & {
  contexts: Pick<RunAttachment, 'label' | 'detail' | 'content'>[]
}

/** One pass of task capture: what it was asked for, what it may do, and how far it has come. */
export class CapturePass {
  readonly needs: CaptureNeeds
  readonly request: PassRequest
  readonly signal: AbortSignal
  readonly execution: CaptureExecution
  readonly runId: string = randomUUID()
  readonly startedAt: string
  readonly serializer: CooperativeSerializer
  #work = new LongWork()

  /** The dates of the evidence. */
  range: RoutineHistoryRange
  /** Names the accounts that may be read now. */
  authority: string | null = null
  /** All evidence of the pass, and later that of the batch in hand. */
  observations: CaptureObservation[] = []
  /** No source was read for it. */
  savedEvidenceOnly = false
  collection: CollectionSummary | null = null
  /** Where the gathered evidence is saved, to be removed at the end. */
  acquisitionKey: string | null = null
  /** The AI that has worked, once one has. */
  configuration: RunConfiguration | null = null

  constructor({ needs, request, signal, execution }: PassGiven) {
    this.needs = needs
    this.request = request
    this.signal = signal
    this.execution = execution
    this.startedAt = this.now
    const { historyRange, continuationRange } = request
    this.range = continuationRange ??
      historyRange ?? { from: this.startedAt, through: this.startedAt }
    this.serializer = new CooperativeSerializer(() => this.assertCurrent(), this.#work)
  }

  get now() {
    return this.needs.clock.now().toISOString()
  }

  get localDate() {
    return localDateContext(this.needs.clock.now(), this.needs.timezone()).localDate
  }

  get isHistorical() {
    return this.request.historyRange !== null
  }

  get stages() {
    return this.execution.stages
  }

  get acquisitionStages() {
    return this.execution.acquisitionStages ?? this.execution.stages
  }

  /** Fails once the pass must not change anything more. */
  async assertCurrent() {
    this.signal.throwIfAborted()
    await this.execution.commitGuard?.assertCurrent()
    this.signal.throwIfAborted()
    if (timeLeft(this.execution) > 0) return
    throw new RoutineStageError('timeout', 'Task Capture reached its admitted deadline.')
  }

  /** Between two small steps of long work. */
  async rest() {
    if (this.#work.isPauseDue) await this.#work.pause()
  }

  /** Leaves the rest to the next turn when the time is too short for a stage, or even to save. */
  reserve(stage?: keyof typeof AgentRunBudgets) {
    const timeoutMs = stage ? AgentRunBudgets[stage].timeoutMs : 0
    if (hasTimeFor(this.execution, timeoutMs)) return
    // Another text for each stage tells the engine that the pass has got on.
    throw new TaskCaptureContinuation(
      this.range,
      this.configuration,
      `before ${stage ?? 'placing'}`,
    )
  }

  snapshots(stages: NonNullable<CaptureExecution['stages']>) {
    const assertCurrent = () => this.assertCurrent()
    return new SourceRecordSnapshotStore({
      stages,
      signal: this.signal,
      assertCurrent,
      work: this.#work,
    })
  }

  /** Asks the model, which has no tools, about evidence. Answers what it has said, valid or not. */
  async ask(stage: 'capture' | 'repair', { contexts, ...question }: Question) {
    const { timeoutMs, maxTurns } = AgentRunBudgets[stage]
    const { registry, workspaceId, workspacePath } = this.needs
    const { profile } = this.request
    await this.assertCurrent()
    const { value, configuration } = await runAiStage(registry, {
      ...question,
      workspaceId,
      workspacePath,
      stage,
      mode: 'obligation-capture',
      signal: this.signal,
      ...(profile && { profile }),
      timeoutMs: remainingTime(timeoutMs, this.execution),
      execution: { toolFree: true, maxTurns },
      contexts: contexts.map((context) => ({
        id: randomUUID(),
        kind: 'file',
        mediaType: 'text/plain',
        encoding: 'utf8',
        truncated: false,
        visibility: 'internal',
        ...context,
      })),
      beforeRun: () => this.assertCurrent(),
    })
    this.configuration = configuration ?? this.configuration
    await this.assertCurrent()
    return value
  }
}

/** Under which the results of a pass wait for their placement. */
export function reviewedReadyKey({ needs, request }: CapturePass) {
  const { setup, historyRange } = request
  return jsonDigest(['capture-reviewed-ready-1', needs.workspaceId, setup, historyRange])
}
