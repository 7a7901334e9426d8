/*
 * Holds the state of one collection and the guards around its calls to sources. A call goes
 * through `ask`, which makes sure before and after it that the work is still current, and gives it
 * no more than the time left. `inspect` builds on that to confirm an account's identity, and
 * `isFatal` tells which errors end the whole collection. The saved progress and the serializer
 * share one LongWork and the same check as `ask`.
 */
import type { CalendarSourceRouter } from '../../../calendar/sources/CalendarSourceRouter.ts'
import type { KnownThread } from '../../../mail/MailSource.ts'
import type { MailSourceRouter } from '../../../mail/MailSourceRouter.ts'
import type { RoutineExecutionContext } from '../../../routines/handlers/RoutineHandler.ts'
import { runRoutineStage } from '../../../runtime/stages/runRoutineStage.ts'
import {
  AgentRunBudgets,
  hasTimeForStage,
  remainingTime,
} from '../../../runtime/stages/stageBudgets.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import {
  EvidenceUnavailableError,
  WorkspaceSaveError,
} from '../../../shared/errors/storageErrors.ts'
import { LongWork } from '../../../shared/node/LongWork.ts'
import type { CaptureEvidence } from '../../../shared/records/captureEvidence.ts'
import type { MailReadTarget } from '../../../shared/records/emailTriage.ts'
import type { RoutineHistoryRange } from '../../../shared/records/routineProgress.ts'
import type { RunProfile } from '../../../shared/records/runProfiles.ts'
import type { SourceAccess, SourceGap, SourceObservation } from '../../../shared/records/sources.ts'
import type { SystemClock } from '../../../shared/SystemClock.ts'
import { CooperativeSerializer } from '../staging/CooperativeSerializer.ts'
import { SourceRecordSnapshotStore } from '../staging/SourceRecordSnapshotStore.ts'
import { TaskCaptureContinuation } from '../TaskCaptureContinuation.ts'
import type { CollectionFailure } from './CollectedSources.ts'
import { SavedProgress, uncertain } from './SavedProgress.ts'

export interface CollectorNeeds {
  mail: Pick<MailSourceRouter, 'access' | 'scan'>
  calendar: Pick<CalendarSourceRouter, 'accounts' | 'scan'>
  /** What the triage has of these mails: their texts need no second read. */
  knownMail(accountIdentity: string, targets: readonly MailReadTarget[]): Promise<KnownThread[]>
  /** Null for an account that may not be read. */
  inspect(profile: RunProfile, accountId: string, connectorId: string): Promise<SourceAccess | null>
  timezone(): string
  clock: Pick<SystemClock, 'now'>
}

export interface CollectionRequest {
  range: RoutineHistoryRange
  profile: RunProfile
  signal: AbortSignal
  execution: RoutineExecutionContext
  /** Reads these alone. */
  targets?: readonly SourceAccess[]
}

/** One collection: what it was asked for, what it may do, and what it has come to. */
export class Collection {
  readonly needs: CollectorNeeds
  readonly request: CollectionRequest
  readonly saved: SavedProgress
  readonly serializer: CooperativeSerializer
  /** That which the work was admitted for, once it is known. */
  range: RoutineHistoryRange
  isPending = false
  readonly evidence: CaptureEvidence[] = []
  readonly failures: CollectionFailure[] = []
  readonly completed: SourceObservation[] = []
  readonly gaps: SourceGap[] = []
  /** How far each source has come. */
  readonly steps: unknown[] = []

  constructor(needs: CollectorNeeds, request: CollectionRequest) {
    this.needs = needs
    this.request = request
    this.range = request.range
    const { execution, signal } = request
    const stages = execution.acquisitionStages
    // An arrow function keeps `this` when the snapshot store and the serializer call it on their
    // own.
    const assertCurrent = () => this.assertCurrent()
    const work = new LongWork()
    const snapshots = new SourceRecordSnapshotStore({ stages, signal, assertCurrent, work })
    this.saved = new SavedProgress(stages, snapshots)
    this.serializer = new CooperativeSerializer(assertCurrent, work)
  }

  get now() {
    return this.needs.clock.now().toISOString()
  }

  /**
   * Throws when the work was aborted or its commit guard refuses. The signal is looked at twice,
   * as it may be aborted while the guard is awaited.
   */
  async assertCurrent() {
    const { signal, execution } = this.request
    signal.throwIfAborted()
    await execution.commitGuard.assertCurrent()
    signal.throwIfAborted()
  }

  /** One call to a source, within its time. */
  async ask<T>(stage: 'discovery' | 'read', work: (signal: AbortSignal) => Promise<T>) {
    const { signal, execution } = this.request
    await this.assertCurrent()
    // Too little time is no failure of the source. This is thrown before the source is called, and
    // `isFatal` knows it, so it ends the collection and isn't put down to one account.
    if (!hasTimeForStage(execution, stage)) throw new TaskCaptureContinuation(this.range)
    // Worked out after the check above, because awaiting the guard takes time as well.
    const timeoutMs = remainingTime(AgentRunBudgets[stage].timeoutMs, execution)
    const answer = await runRoutineStage({ stage, signal, timeoutMs, failureLog: 'caller', work })
    // The work may have lost its standing while the source answered. Without this second check, a
    // late answer would still reach the caller.
    await this.assertCurrent()
    return answer
  }

  /** Nothing for an account that may not be read now. */
  async inspect(accountId: string, connectorId: string) {
    const { profile } = this.request
    const access = await this.ask('discovery', () =>
      this.needs.inspect(profile, accountId, connectorId),
    )
    if (!access) return undefined
    // All three parts must match. If account A was asked for and the answer is about B, what is
    // read next would be filed under the wrong account. The error has the code
    // `uncertain-outcome`, which is fatal, so no other source is read either.
    const isAsked =
      access.providerId === profile.providerId &&
      access.accountId === accountId &&
      access.connectorId === connectorId
    if (!isAsked) throw uncertain('Source inventory has a different identity.')
    return access
  }

  /** Errors of a single source are told and do no harm to the others; these end the collection. */
  isFatal(error: unknown) {
    // Once the signal is aborted, any error is fatal whatever its type, since an abort can surface
    // as an ordinary read error.
    return (
      this.request.signal.aborted ||
      error instanceof TaskCaptureContinuation ||
      error instanceof WorkspaceSaveError ||
      error instanceof EvidenceUnavailableError ||
      (error instanceof ProductError && fatalCodes.has(error.code))
    )
  }
}

/**
 * Other codes stay with their source: a ProductError with `runtime-unavailable`, say, isn't fatal
 * unless the signal is aborted. The set may stand below the class because it is only read when
 * `isFatal` runs.
 */
const fatalCodes = new Set([
  'cancelled',
  'conflict',
  'uncertain-outcome',
  'storage-full',
  'storage-unavailable',
])
