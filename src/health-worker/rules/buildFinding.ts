import { scopeOfDocuments } from '../../shared/health/scopeOfDocuments.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { findingFingerprint } from '../../shared/node/health/findingIdentity.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type {
  HealthFinding,
  HealthFindingEvidence,
  HealthFindingSubject,
} from '../../shared/records/memoryHealth.ts'
import { findingTraits, type HealthRuleId } from './findingTraits.ts'

/** What a rule says of some documents, or of a system file. */
export interface Proposal
  extends Pick<HealthFinding, 'title' | 'explanation'>,
    Partial<
      Pick<HealthFinding, 'scope' | 'linkTarget' | 'referenceCount' | 'groupRevision' | 'fixId'>
    > {
  ruleId: HealthRuleId
  subjects: (MemoryDocument | SystemFile)[]
  evidence: HealthFindingEvidence[]
  adjudicatable?: boolean
  /** Tells the findings of one rule about the same documents apart. */
  key?: string
  /** Identifies the finding by itself, while the documents that it is about come and go. */
  groupKey?: string
}

interface SystemFile {
  path: string
}

/** A record holds no more; a group has the others in the next scan, once these are settled. */
const mostShown = 100

/** A finding as it is when first seen. */
export function buildFinding(proposal: Proposal, now: string): HealthFinding {
  const { ruleId, subjects, key = '', groupKey, fixId = null, adjudicatable = false } = proposal
  const { title, explanation, linkTarget, referenceCount, groupRevision } = proposal
  const paths = subjects.map(({ path }) => path.toLowerCase()).sort()
  return {
    schemaVersion: 1,
    fingerprint: findingFingerprint(ruleId, ...(groupKey ? [groupKey] : [...paths, key])),
    ruleId,
    ruleVersion: 1,
    ...findingTraits[ruleId],
    state: 'open',
    delta: 'new',
    scope: proposal.scope ?? scopeOf(subjects),
    title,
    explanation,
    subjects: subjects.slice(0, mostShown).map(describeSubject),
    evidence: proposal.evidence.slice(0, mostShown),
    fixId,
    adjudicatable,
    firstSeenAt: now,
    lastSeenAt: now,
    resolvedAt: null,
    resolution: null,
    ...(referenceCount && { referenceCount }),
    ...(linkTarget && { linkTarget }),
    ...(groupRevision && { groupRevision }),
  }
}

export function evidence(
  kind: HealthFindingEvidence['kind'],
  path: string | null,
  pointer: string,
  text: string,
): HealthFindingEvidence {
  // The text may be a whole document.
  const excerpt = cutText(text.slice(0, 2000).replace(/\s+/g, ' ').trim(), 240)
  const evidenceHash = sha256Hex([path ?? '', pointer, excerpt].join('\0'))
  return { kind, path, pointer: cutText(pointer, 500), excerpt, evidenceHash }
}

function describeSubject(subject: MemoryDocument | SystemFile): HealthFindingSubject {
  if (!('id' in subject))
    return { documentId: null, path: subject.path, revision: null, kind: null }
  const { id, path, revision, kind } = subject
  return { documentId: id, path, revision, kind }
}

function scopeOf(subjects: (MemoryDocument | SystemFile)[]) {
  const documents = subjects.filter((subject) => 'id' in subject)
  return documents.length < subjects.length ? 'system' : scopeOfDocuments(documents)
}
