import { readFile } from 'node:fs/promises'
import { isDeepStrictEqual } from 'node:util'
import { type MemoryMutation, memoryMutationSchema } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import { throwIfStorageUnavailable } from '../../shared/node/storage/throwIfStorageUnavailable.ts'
import type { MutationRecord, MutationVerdict } from '../../shared/records/memoryChanges.ts'
import { isToken, mutationResult } from './MutationHistory.ts'
import { type OpenMemory, readDocument, readDocumentByPath } from './OpenMemory.ts'
import {
  restoredTrashPath,
  restoredTrashRecordSchema,
  trashEntry,
  trashRecordSchema,
} from './trash.ts'

export interface VerificationOptions {
  /** Compares with the documents as they are now, too. */
  verifyCurrent?: boolean
  /** Accepts, for a trashed document, the proof that it was restored since. */
  verifyUndo?: boolean
}

/** Whether the history proves the change and, when asked, the documents still show its result. */
export async function verifyMutation(
  memory: OpenMemory,
  mutation: MemoryMutation,
  { verifyCurrent = false, verifyUndo = false }: VerificationOptions = { verifyCurrent: true },
): Promise<MutationVerdict> {
  try {
    const known = memoryMutationSchema.parse(mutation)
    const { mutationId, undoToken, documentId, beforeRevision, afterRevision } = known
    const isNoop = mutationId.startsWith('noop-')
    if (!isToken(mutationId) || (!isNoop && undoToken !== mutationId)) return 'uncertain'
    if (isNoop) {
      if (!afterRevision || afterRevision !== beforeRevision) return 'uncertain'
      return verdict((await readDocument(memory, documentId)).revision === afterRevision)
    }

    const record = await memory.history.find(mutationId)
    if (!record || !hasShapeOfOperation(record)) return 'uncertain'
    if (!isDeepStrictEqual(mutationResult(record), known)) return 'uncertain'
    if (record.operation === 'write') await memory.history.readContent(beforeRevision!)
    const isTrash = record.operation === 'trash'
    if (!verifyCurrent && !(isTrash && verifyUndo)) return 'verified'
    if (isTrash) return await verifyTrash(memory, record, { verifyCurrent, verifyUndo })
    const document = await readDocumentByPath(memory, record.afterPath!)
    return verdict(document.id === documentId && document.revision === afterRevision)
  } catch (failure) {
    // Nothing may be concluded from a read that did not happen.
    throwIfStorageUnavailable(failure)
    return 'uncertain'
  }
}

/** The text of a trashed document that was restored since, when its evidence is complete. */
export async function retainedTrashContent(memory: OpenMemory, record: MutationRecord) {
  const { mutationId, operation, documentId, beforePath, beforeRevision } = record
  if (operation !== 'trash' || beforePath === null || beforeRevision === null) return undefined
  try {
    const proof = await readFile(restoredTrashPath(memory.folder, mutationId), 'utf8')
    const { trash, restore } = restoredTrashRecordSchema.parse(JSON.parse(proof))
    const matches =
      trash.token === mutationId &&
      trash.documentId === documentId &&
      trash.originalPath === beforePath &&
      trash.revision === beforeRevision &&
      restore.operation === 'create' &&
      restore.documentId === documentId &&
      restore.beforePath === null &&
      restore.beforeRevision === null &&
      restore.afterPath === beforePath &&
      restore.afterRevision === beforeRevision
    if (!matches) return undefined
    const restored = await verifyMutation(memory, mutationResult(restore), { verifyCurrent: false })
    return restored === 'verified' ? await memory.history.readContent(beforeRevision) : undefined
  } catch (failure) {
    throwIfStorageUnavailable(failure)
    return undefined
  }
}

async function verifyTrash(
  memory: OpenMemory,
  record: MutationRecord,
  { verifyCurrent, verifyUndo }: VerificationOptions,
): Promise<MutationVerdict> {
  const { mutationId, documentId, beforePath, beforeRevision } = record
  const { recordFile, contentFile } = trashEntry(memory.folder, mutationId)
  if (await pathExists(contentFile)) {
    const trash = trashRecordSchema.parse(JSON.parse(await readFile(recordFile, 'utf8')))
    const matches =
      trash.token === mutationId &&
      trash.originalPath === beforePath &&
      trash.documentId === documentId &&
      trash.revision === beforeRevision &&
      sha256Hex(await readFile(contentFile, 'utf8')) === beforeRevision
    if (!matches) return 'uncertain'
  } else if (!verifyUndo || (await retainedTrashContent(memory, record)) === undefined)
    return 'uncertain'
  return verdict(!verifyCurrent || !(await memory.folder.exists(beforePath!)))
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
  return hadDocument && hasDocument && beforePath !== afterPath && beforeRevision === afterRevision
}
