import type { MemoryDocument } from '../memory/memoryDocument.ts'
import type { MemoryReviewJudgment } from '../records/memoryReviews.ts'

/** The reviewed documents on which a judgment rests or which it wants to change, as they were reviewed. */
export function readExpectationsOf(
  { targetDocumentId, supportingDocumentIds, operations }: MemoryReviewJudgment,
  documents: Pick<MemoryDocument, 'id' | 'path' | 'revision'>[],
) {
  const touched = new Set([
    targetDocumentId,
    ...supportingDocumentIds,
    ...operations.flatMap((operation) =>
      operation.type === 'link'
        ? [operation.documentId, operation.targetDocumentId]
        : operation.documentId,
    ),
  ])
  return documents
    .filter(({ id }) => touched.has(id))
    .map(({ id, path, revision }) => ({ documentId: id, path, revision }))
}
