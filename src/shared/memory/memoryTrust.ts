/*
 * Turns the loosely typed front matter of a document into one trust statement. A `memoryTrust` map
 * with a known status and basis wins. Otherwise the boolean `verified` decides, and `verification`
 * or `importProvenance` supplies the date. With none of these the result is undefined, which is
 * different from needs-review.
 */
import * as z from 'zod'
import { asMap } from '../asMap.ts'
import type { MemoryDocument } from './memoryDocument.ts'

const memoryTrustStatusSchema = z.enum(['accepted', 'corroborated', 'needs-review'])
type MemoryTrustStatus = z.infer<typeof memoryTrustStatusSchema>

const memoryTrustBasisSchema = z.enum([
  'trusted-import-policy',
  'agent-import-policy',
  'unknown-import-policy',
  'user-review',
  'agent-source-check',
  'evidence-bound-import',
  'import-exception',
  'legacy-import-policy',
  'legacy-unverified',
])
export type MemoryTrustBasis = z.infer<typeof memoryTrustBasisSchema>

/** How far a memory can be trusted, and why. */
export interface MemoryTrust {
  status: MemoryTrustStatus
  basis: MemoryTrustBasis
  assessedAt: string | null
  evidence: string | null
}

/** Reads the trust statement of a document, in its present form or in the older ones. */
export function readMemoryTrust({
  frontmatter,
}: Pick<MemoryDocument, 'frontmatter'>): MemoryTrust | undefined {
  const current = asMap(frontmatter.memoryTrust)
  if (current) {
    const status = memoryTrustStatusSchema.safeParse(current.status)
    const basis = memoryTrustBasisSchema.safeParse(current.basis)
    // Both values must be known. If one isn't, the whole map is passed over, its date and evidence
    // included, and the older fields are read.
    if (status.success && basis.success)
      return {
        status: status.data,
        basis: basis.data,
        assessedAt: textOrNull(current.assessedAt),
        evidence: textOrNull(current.evidence),
      }
  }

  if (frontmatter.verified === true) {
    const verification = asMap(frontmatter.verification)
    const wasChecked = verification?.method === 'agent-source-check'
    return {
      status: wasChecked ? 'corroborated' : 'accepted',
      basis: wasChecked ? 'agent-source-check' : 'user-review',
      assessedAt: textOrNull(verification?.verifiedAt),
      evidence: textOrNull(verification?.evidence),
    }
  }
  if (frontmatter.verified === false) {
    const provenance = asMap(frontmatter.importProvenance)
    // Any truthy `conflictCandidateOf` keeps an imported memory at needs-review, yet its import
    // date is still reported.
    const isTrustedImport = provenance && !frontmatter.conflictCandidateOf
    return {
      status: isTrustedImport ? 'accepted' : 'needs-review',
      basis: isTrustedImport ? 'legacy-import-policy' : 'legacy-unverified',
      assessedAt: textOrNull(provenance?.importedAt),
      evidence: null,
    }
  }
  return undefined
}

/**
 * Front matter may hold any value: a number such as 3 and an empty string both become null.
 */
function textOrNull(value: unknown) {
  return typeof value === 'string' && value ? value : null
}
