/*
 * Compares a mutation handed in by the caller with the record that the history keeps under its id,
 * and then, if asked, with the document or the trash entry it left. The checks run in a fixed
 * order and return early: form of the ids, recorded operation, earlier content, present state. The
 * verdict is uncertain when the change cannot be proved, superseded when it is proved but its
 * result no longer stands, and verified otherwise.
 */
import { readFile } from 'node:fs/promises'
import { isDeepStrictEqual } from 'node:util'
import { type MemoryMutation, memoryMutationSchema } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { throwIfStorageUnavailable } from '../../shared/node/storage/throwIfStorageUnavailable.ts'
import type { MutationRecord, MutationVerdict } from '../../shared/records/memoryChanges.ts'
import { isToken, mutationResult } from './MutationHistory.ts'
import { type OpenMemory, readDocument, readDocumentByPath } from './OpenMemory.ts'
import { trashEntry, trashRecordSchema } from './trash.ts'

export interface VerificationOptions {
  /** Compares with the documents as they are now, too. */
  verifyCurrent?: boolean
}

/** Whether the history proves the change and, when asked, the documents still show its result. */
export async function verifyMutation(
  memory: OpenMemory,
  mutation: MemoryMutation,
  { verifyCurrent = true }: VerificationOptions = {},
): Promise<MutationVerdict> {
  try {
    const known = memoryMutationSchema.parse(mutation)
    const { mutationId, undoToken, documentId, beforeRevision, afterRevision } = known
    const isNoop = mutationId.startsWith('noop-')
    // Apart from a noop, a mutation must carry its own id as its undo token.
    if (!isToken(mutationId) || (!isNoop && undoToken !== mutationId)) return 'uncertain'
    // A noop is settled without the history. Its whole claim is that the revision stayed the same,
    // so the document is read even when verifyCurrent is false.
    if (isNoop) {
      if (!afterRevision || afterRevision !== beforeRevision) return 'uncertain'
      return verdict((await readDocument(memory, documentId)).revision === afterRevision)
    }

    const record = await memory.history.find(mutationId)
    if (!record || !hasShapeOfOperation(record)) return 'uncertain'
    if (!isDeepStrictEqual(mutationResult(record), known)) return 'uncertain'
    // Read only to see that it succeeds: a failure goes to the catch below. The shape check has
    // already ruled out a null beforeRevision for a write.
    if (record.operation === 'write') await memory.history.readContent(beforeRevision!)
    if (!verifyCurrent) return 'verified'
    // Without this await, a rejection would bypass the catch below and reach the caller instead of
    // becoming a verdict.
    if (record.operation === 'trash') return await verifyTrash(memory, record)
    const document = await readDocumentByPath(memory, record.afterPath!)
    // The very change may have been another id, for one that two documents had.
    const isSame = document.id === documentId || record.operation === 'write'
    return verdict(isSame && document.revision === afterRevision)
  } catch (failure) {
    // Nothing may be concluded from a read that did not happen.
    throwIfStorageUnavailable(failure)
    // Other failures, such as a mutation that does not fit the schema, leave the change unproved.
    return 'uncertain'
  }
}

async function verifyTrash(memory: OpenMemory, record: MutationRecord): Promise<MutationVerdict> {
  const { mutationId, documentId, beforePath, beforeRevision } = record
  const { recordFile, contentFile } = trashEntry(memory.folder, mutationId)
  const trash = trashRecordSchema.parse(JSON.parse(await readFile(recordFile, 'utf8')))
  const matches =
    trash.token === mutationId &&
    trash.originalPath === beforePath &&
    trash.documentId === documentId &&
    trash.revision === beforeRevision &&
    sha256Hex(await readFile(contentFile, 'utf8')) === beforeRevision
  if (!matches) return 'uncertain'
  // The trash entry is proved by now. If a file stands at the old path again, whatever it
  // contains, the trashing no longer holds.
  return verdict(!(await memory.folder.exists(beforePath!)))
}

function verdict(holds: boolean): MutationVerdict {
  return holds ? 'verified' : 'superseded'
}

/** Each kind of change leaves other traces. A record with the traces of another proves nothing. */
function hasShapeOfOperation(record: MutationRecord) {
  const { operation, beforePath, afterPath, beforeRevision, afterRevision } = record
  const hadDocument = beforePath !== null && beforeRevision !== null
  const hasDocument = afterPath !== null && afterRevision !== null
  if (operation === 'create') return beforePath === null && beforeRevision === null && hasDocument
  if (operation === 'trash') return hadDocument && afterPath === null && afterRevision === null
  if (operation === 'write') return hadDocument && hasDocument && beforePath === afterPath
  // Any other operation must be a pure move: a new path with the same revision. A record whose
  // path and revision both changed is refused.
  return hadDocument && hasDocument && beforePath !== afterPath && beforeRevision === afterRevision
}
