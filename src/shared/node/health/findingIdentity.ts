import { compareTexts } from '../../compareTexts.ts'
import type { HealthAdjudication } from '../../records/healthAdjudication.ts'
import type { HealthFinding, HealthFindingScope } from '../../records/memoryHealth.ts'
import { sha256Hex } from '../sha256Hex.ts'

/** The same for the same fault in every scan. */
export function findingFingerprint(ruleId: string, ...keys: string[]) {
  return sha256Hex([ruleId, ...keys].join('\0'))
}

/** One finding stands for all documents of a scope that miss the same target. */
export function missingLinkFingerprint(scope: HealthFindingScope, linkKey: string) {
  return findingFingerprint('memory.link.unresolved', scope, linkKey)
}

/** Identity of the documents that refer to a missing target, as they are now. */
export function referenceGroupRevision(documents: { path: string; revision: string }[]) {
  const members = documents.map(({ path, revision }) => [path, revision])
  return sha256Hex(JSON.stringify(members.sort(([a], [b]) => compareTexts(a!, b!))))
}

/** The state of what a finding is about. A judgment holds only as long as this stays the same. */
export function findingBasis(finding: HealthFinding) {
  const { fingerprint, ruleVersion, groupRevision = null, referenceCount = null } = finding
  const subjects = finding.subjects.map(({ documentId, path, revision, kind }) => {
    return { documentId, path, revision, kind }
  })
  const evidence = finding.evidence.map(({ kind, path, pointer, excerpt, evidenceHash }) => {
    return { kind, path, pointer, excerpt, evidenceHash }
  })
  return sha256Hex(
    JSON.stringify([fingerprint, ruleVersion, subjects, evidence, groupRevision, referenceCount]),
  )
}

/** Whether a judgment was made on what the finding is about now. */
export function matchesFinding(judgment: HealthAdjudication, finding: HealthFinding) {
  const { findingBasis: basis, reviewedSubjects, evidence } = judgment
  const isSubject = (one: { path: string; revision: string }) =>
    finding.subjects.some(({ path, revision }) => path === one.path && revision === one.revision)
  return (
    basis === findingBasis(finding) &&
    reviewedSubjects?.length === finding.subjects.length &&
    reviewedSubjects.every(isSubject) &&
    evidence.every(isSubject)
  )
}

/** Raised with each release that repairs in another way, so that what failed before is tried again. */
const repairVersion = 1

/** A repair by itself is tried once with this key, however it ends. */
export function repairAttemptKey(finding: HealthFinding) {
  return sha256Hex(JSON.stringify([findingBasis(finding), finding.fixId, repairVersion]))
}
