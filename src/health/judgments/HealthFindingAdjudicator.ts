import type { AiCapacityArbiter } from '../../runtime/registry/AiCapacityArbiter.ts'
import type { RuntimeRegistry } from '../../runtime/registry/RuntimeRegistry.ts'
import type { StageRetries, TimeLimit } from '../../runtime/stages/stageBudgets.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { IndexedDocument, MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import type { HealthAdjudication } from '../../shared/records/healthAdjudication.ts'
import type { AdjudicationFailure, HealthFinding } from '../../shared/records/memoryHealth.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { StageStore } from '../SavedValue.ts'
import { mostFindings } from './adjudicationJudgment.ts'
import type { RepairRecovery } from './buildAdjudicationPrompt.ts'
import { FindingReview } from './FindingReview.ts'

interface Needs {
  memory: Pick<MemoryRepository, 'readWhole'>
  registry: RuntimeRegistry
  capacity: Pick<AiCapacityArbiter, 'acquireRunCapacity'>
  workspaceId: string
  workspacePath: string
  /** The AI that works when nobody has chosen another. */
  profile(): RunProfile
}

/** What a review may use up. */
export interface ReviewOptions extends Partial<TimeLimit> {
  runProfile?: RunProfile
  /** The caller holds a place for a run with this AI already. */
  admittedProfile?: RunProfile
  signal?: AbortSignal
  retries?: StageRetries
  /** Keeps the answers of the AI for a later turn. */
  stages?: StageStore
}

export interface ReviewRequest extends ReviewOptions {
  findings: HealthFinding[]
  /** All of the memory. */
  documents: IndexedDocument[]
  /** Those that the findings are about, whole. */
  subjects: MemoryDocument[]
  /** By fingerprint: repairs of the AI that have failed, for which it has to find others. */
  recovery: Map<string, RepairRecovery>
}

export interface ReviewOutcome {
  /** At most one for each finding. */
  adjudications: HealthAdjudication[]
  failures: AdjudicationFailure[]
  effectiveProfile: RunProfile | null
  fallbackReason: string | null
}

/** Has the AI judge findings that no rule can settle. It changes nothing. */
export class HealthFindingAdjudicator {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Judges the first twelve. Fails only when the AI has judged none. */
  async review(request: ReviewRequest): Promise<ReviewOutcome> {
    const { memory, registry, capacity, workspaceId, workspacePath } = this.#needs
    const findings = request.findings.slice(0, mostFindings)
    const profile = request.runProfile ?? this.#needs.profile()
    if (!findings.length)
      return { adjudications: [], failures: [], effectiveProfile: profile, fallbackReason: null }
    const { admittedProfile } = request
    const isAdmitted =
      admittedProfile?.providerId === profile.providerId &&
      admittedProfile.connectionId === profile.connectionId
    const lease = isAdmitted
      ? undefined
      : await capacity.acquireRunCapacity('manual-maintenance', profile)
    if (lease === null) {
      const message = 'Provider capacity is currently in use; candidate review remains queued.'
      throw new ProductError('conflict', message)
    }
    try {
      const place = { memory, registry, workspaceId, workspacePath, profile }
      return await new FindingReview(place, { ...request, findings }).run()
    } finally {
      lease?.release()
    }
  }
}
