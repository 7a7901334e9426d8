/*
 * Reads the documents of a finding one by one and compares each revision with the recorded one, so
 * that a repair works on the text that was examined. One mismatch rejects the whole finding with a
 * conflict.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isLeftAlone } from '../../shared/health/isLeftAlone.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import type { HealthFinding } from '../../shared/records/memoryHealth.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'

/** The documents of a finding, which must be as they were when it was found. */
export async function readSubjects(
  memory: Pick<MemoryRepository, 'readByPath'>,
  finding: HealthFinding,
) {
  const documents: MemoryDocument[] = []
  for (const { documentId, path, revision } of finding.subjects) {
    if (!documentId) continue
    // A failed read becomes undefined, which has no revision to match, and so ends in the same
    // conflict as an edit.
    const document = await memory.readByPath(path).catch(() => undefined)
    if (document?.revision !== revision) throw supportChangedError()
    documents.push(document)
  }
  // Duplicate ids are exempt, so such a finding may include documents that are otherwise left
  // alone.
  if (finding.ruleId !== 'memory.id.duplicate' && documents.some(isLeftAlone)) {
    const message =
      'Memory Health leaves tasks, priorities, sources and templates as they are. Change them yourself.'
    throw new ProductError('policy-blocked', message)
  }
  return documents
}

export function supportChangedError() {
  const message = 'Supporting memory changed. Reopen the finding before resolving it.'
  return new ProductError('conflict', message)
}
