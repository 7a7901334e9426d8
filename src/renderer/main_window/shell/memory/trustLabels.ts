/*
 * Puts the trust in a memory into words: a short status, and a sentence on what it rests on and
 * since when.
 */
import type { MemoryTrust, MemoryTrustBasis } from '../../../../shared/memory/memoryTrust.ts'
import type { TimeFormat } from '../state/useTimeFormat.ts'

const basisTexts: Record<MemoryTrustBasis, string> = {
  'trusted-import-policy': 'Accepted under the trusted-workspace policy',
  'agent-import-policy': 'Accepted under the agent-source policy',
  'unknown-import-policy': 'Flagged by the unknown-source policy',
  'user-review': 'Accepted after your review',
  'agent-source-check': 'Corroborated by the agent',
  'evidence-bound-import': 'Accepted by evidence-bound import planning',
  'import-exception': 'Flagged by import planning evidence',
  'legacy-import-policy': 'Accepted under the import policy',
  'legacy-unverified': 'Flagged for review',
}

/** For memory that is trusted, in one of the two degrees. */
export function trustStatusLabel({ status }: MemoryTrust) {
  // Any status but `corroborated` reads as accepted, so callers must first set aside what still
  // needs review.
  return status === 'corroborated' ? 'Corroborated' : 'Accepted'
}

/**
 * Without a date the sentence just ends sooner: `user-review` gives "Accepted after your review."
 */
export function trustBasisSentence({ basis, assessedAt }: MemoryTrust, format: TimeFormat) {
  return `${basisTexts[basis]}${assessedAt ? ` on ${format(assessedAt, 'dateTime')}` : ''}.`
}
