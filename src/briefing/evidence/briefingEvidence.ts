import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { type BriefingEvidence, briefingEvidenceSchema } from '../../shared/records/briefing.ts'

const unsealedSchema = briefingEvidenceSchema.omit({ fingerprint: true })

type Cited = Pick<BriefingEvidence, 'opaqueReference' | 'excerpt'>

/** Fails when the item doesn't have the form of evidence. */
export function makeBriefingEvidence(
  fields: Omit<BriefingEvidence, 'fingerprint'>,
): BriefingEvidence {
  const item = unsealedSchema.parse(fields)
  return { ...item, fingerprint: fingerprintOf(item) }
}

/** For what a model or a source says: nothing when it doesn't have the form of evidence. */
export function readBriefingEvidence(fields: unknown): BriefingEvidence | undefined {
  const item = unsealedSchema.safeParse(fields).data
  return item && { ...item, fingerprint: fingerprintOf(item) }
}

/** False when somebody has changed the excerpt or its source since the item was made. */
export function isIntact(item: BriefingEvidence) {
  return item.fingerprint === fingerprintOf(item)
}

export function uniqueEvidence(items: readonly BriefingEvidence[]) {
  const seen = new Set<string>()
  return items.filter(({ fingerprint }) => !seen.has(fingerprint) && seen.add(fingerprint))
}

function fingerprintOf({ opaqueReference, excerpt }: Cited) {
  return sha256Hex(`${opaqueReference}\0${excerpt}`)
}
