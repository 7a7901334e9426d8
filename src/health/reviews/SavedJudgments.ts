/*
 * Keeps the judgments of a review in batches and, in a later turn, gives back those that still
 * hold. Saving ties each batch to the exact documents judged, to the context and, where needed, to
 * the state of the whole memory; loading checks these ties again before it reuses anything. Both
 * record which documents have a stored judgment, and assertAllSaved relies on that, so it belongs
 * after them. A failed read or write is reported and does not stop the review at that point.
 */
import type { ReviewRequest } from '../../routines/memory/reviews/MemoryReviewer.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { EvidenceUnavailableError, WorkspaceSaveError } from '../../shared/errors/storageErrors.ts'
import { readExpectationsOf } from '../../shared/health/readExpectationsOf.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { MemoryReviewBatch, MemoryReviewJudgment } from '../../shared/records/memoryReviews.ts'
import { parseReviewOutput } from './parseReviewOutput.ts'

/** The judgments of a review, kept batch by batch: no later turn asks the AI for them again. */
export class SavedJudgments {
  #saved: ReviewRequest['saved']
  #contextHash: string
  #targets: MemoryDocument[]
  /**
   * Records already stored or being stored, as JSON, so that an unchanged batch is not written
   * twice.
   */
  #written = new Set<string>()
  #savedIds = new Set<string>()
  /**
   * The latest failure to write, held back until assertAllSaved has to explain a gap.
   */
  #failure: unknown

  constructor(saved: ReviewRequest['saved'], contextHash: string, targets: MemoryDocument[]) {
    this.#saved = saved
    this.#contextHash = contextHash
    this.#targets = targets
  }

  /** Those that still hold. */
  async load() {
    let batches: MemoryReviewBatch[] = []
    // A failed load counts as nothing saved, so the documents are judged anew.
    try {
      batches = await this.#saved.load()
    } catch (failure) {
      diagnostics.capture('routine.checkpoint', failure, { stage: 'read' })
    }
    const judgments = batches.flatMap((batch) => this.#stillValid(batch))
    for (const { targetDocumentId } of judgments) this.#savedIds.add(targetDocumentId)
    if (judgments.length)
      diagnostics.emit('routine.checkpoint-reused', { count: this.#savedIds.size })
    return judgments
  }

  /** `judgments` are all of the batch so far. Those that rest on more hold for this state of the memory. */
  async save(batch: MemoryDocument[], judgments: MemoryReviewJudgment[], restOnMore: boolean) {
    if (!judgments.length) return
    // Taken in the order of the batch, on which the batch's id depends.
    const judged = batch.filter(({ id }) =>
      judgments.some(({ targetDocumentId }) => targetDocumentId === id),
    )
    // True when the judgments rest on no document outside those judged here.
    const isSelfContained = judgments.every((judgment) =>
      readExpectationsOf(judgment, this.#targets).every(({ documentId }) =>
        judged.some(({ id }) => id === documentId),
      ),
    )
    const isWhole = judged.length === batch.length
    // A null snapshot hash lets the batch outlive changes elsewhere in the memory. If only two of
    // three documents are judged so far, the batch is not whole, and the record holds for the
    // present snapshot only.
    const record: MemoryReviewBatch = {
      batchId: batchIdOf(judged),
      contextHash: this.#contextHash,
      workspaceSnapshotHash:
        isWhole && isSelfContained && !restOnMore ? null : this.#saved.snapshotHash,
      judgments: judgments.map(({ readExpectations: _, ...judgment }: Judged) => judgment),
    }
    const key = JSON.stringify(record)
    if (this.#written.has(key)) return
    // Added before the write, so that a second call with the same record meanwhile returns at
    // once. A failure removes it again, so that a later call can retry.
    this.#written.add(key)
    try {
      await this.#saved.saveBatch(record)
      for (const { id } of judged) this.#savedIds.add(id)
      diagnostics.emit('routine.checkpoint-saved', { count: judged.length })
    } catch (failure) {
      this.#written.delete(key)
      this.#failure = new WorkspaceSaveError(failure)
      diagnostics.capture('routine.checkpoint', failure, { stage: 'storage' })
    }
  }

  /** Before a later turn goes on with the rest: it would find nothing of what was not saved. */
  assertAllSaved(judgedIds: Iterable<string>) {
    if ([...judgedIds].every((id) => this.#savedIds.has(id))) return
    throw this.#failure ?? new EvidenceUnavailableError('storage-unavailable')
  }

  #stillValid({ batchId, contextHash, workspaceSnapshotHash, judgments }: MemoryReviewBatch) {
    const { snapshotHash } = this.#saved
    // Null stands for a batch that does not depend on the rest of the memory.
    const isSameMemory = workspaceSnapshotHash === null || workspaceSnapshotHash === snapshotHash
    if (contextHash !== this.#contextHash || !isSameMemory) return []
    // A target that is gone is left out here; the id computed below then no longer matches, and
    // the whole batch is dropped.
    const documents = judgments.flatMap(({ targetDocumentId, targetRevision }) => {
      const document = this.#targets.find(({ id }) => id === targetDocumentId)
      return document ? { document, judgedRevision: targetRevision } : []
    })
    const judged = documents.map(({ document, judgedRevision }) => {
      // Puts back the revision that was judged. A document judged at r1 and now at r2 still yields
      // the saved id, so an edit alone does not discard its batch, while a changed path does.
      return { ...document, revision: judgedRevision }
    })
    if (batchIdOf(judged) !== batchId) return []
    const changed = documents.flatMap(({ document, judgedRevision }) =>
      document.revision === judgedRevision ? [] : document.id,
    )
    const current = documents.map(({ document }) => document)
    const parsed = parseReviewOutput({ value: { judgments }, text: '' }, current, this.#targets)
    // Of a batch with edited documents, only the judgments that do not rest on one of them
    // survive.
    return parsed.judgments.filter(
      (judgment) =>
        !readExpectationsOf(judgment, current).some(({ documentId }) =>
          changed.includes(documentId),
        ),
    )
  }
}

type Judged = MemoryReviewJudgment & { readExpectations?: unknown }

/**
 * Order counts: the same documents in another sequence give another id.
 */
function batchIdOf(documents: Pick<MemoryDocument, 'id' | 'path' | 'revision'>[]) {
  return sha256Hex(JSON.stringify(documents.map(({ id, path, revision }) => [id, path, revision])))
}
