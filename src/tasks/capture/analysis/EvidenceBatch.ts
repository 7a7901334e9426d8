import { ProductError } from '../../../shared/errors/ProductError.ts'
import { EvidenceUnavailableError } from '../../../shared/errors/storageErrors.ts'
import { hashCanonicalJson } from '../../../shared/node/hashCanonicalJson.ts'
import type { CaptureBatch, CaptureReceipt } from '../../../shared/records/taskCapture.ts'
import type { ObligationPreferences } from '../../../shared/records/tasks.ts'
import type { CapturePass } from '../CapturePass.ts'
import type { CaptureObservation } from '../captureRecords.ts'
import { observationIdentity } from '../observations.ts'
import { jsonDigest } from '../staging/jsonDigest.ts'
import { planEvidenceBatches } from '../staging/planEvidenceBatches.ts'
import { renderUntrustedEvidence } from './renderUntrustedEvidence.ts'

/** As much of the evidence as the model gets at once, and where it stands in the whole. */
export interface EvidenceBatch {
  /** Equal evidence under equal settings has the same plan, so that its saved work is found again. */
  plan: string
  index: number
  /** Only when there are several. */
  position?: CaptureBatch
  observations: CaptureObservation[]
  /** Those of all batches. */
  fragments: CaptureObservation[]
  /** The whole of each source, by its key. */
  sources: Map<string, CaptureObservation>
  keyOf(observation: CaptureObservation): string
  /** Of the saved answer about this batch. */
  answerKey(index?: number): string
}

/** Divides the evidence of a pass, and picks the batch that comes next. */
export async function planBatch(
  pass: CapturePass,
  preferences: ObligationPreferences,
  before: CaptureReceipt | undefined,
): Promise<EvidenceBatch> {
  const { serializer, needs, request, execution, range } = pass
  const keys = new Map<CaptureObservation, string>()
  const sources = new Map<string, CaptureObservation>()
  for (const observation of pass.observations) {
    const key = await serializer.hash(observationIdentity(observation))
    keys.set(observation, key)
    sources.set(key, observation)
  }
  const plan = jsonDigest([
    'capture-batches-v4-cooperative-evidence',
    needs.workspaceId,
    request.historyRange,
    request.setup,
    request.profile ?? null,
    range.from,
    range.through,
    [...keys.values()].sort(),
    preferences,
    pass.authority,
  ])
  const timezone = needs.timezone()
  const batches = await planEvidenceBatches(pass.observations, {
    render: (observations) => renderUntrustedEvidence(observations, timezone),
    sourceOf: (observation) => keys.get(observation),
    progress: (bytes) => serializer.checkpoint(bytes),
    stringify: (output) => serializer.stringify(output),
  })
  const index = before?.batch?.plan === plan ? before.batch.index + 1 : 0
  const observations = batches[index]
  if (!observations) {
    const message = 'Capture analysis progress exceeds its evidence plan.'
    throw new ProductError('uncertain-outcome', message)
  }
  const total = batches.length
  if (total > 1 && !execution.publication) throw new EvidenceUnavailableError('storage-unavailable')
  return {
    plan,
    index,
    observations,
    sources,
    fragments: batches.flat(),
    ...(total > 1 && { position: { plan, index, total } }),
    keyOf: (observation) =>
      observation.captureExcerpt?.source ??
      // Saved observations come back as copies.
      keys.get(observation) ??
      hashCanonicalJson(observationIdentity(observation)),
    answerKey: (wanted = index) => jsonDigest([plan, wanted]),
  }
}
