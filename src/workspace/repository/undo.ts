import { ProductError } from '../../shared/errors/ProductError.ts'
import type { MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { MutationRecord } from '../../shared/records/memoryChanges.ts'
import { moveFile } from './changeDocuments.ts'
import { readEditable, rewriteDocument, rewriteWithoutRebuild } from './editDocument.ts'
import { pathKey } from './memoryPaths.ts'
import { assertExpectedRevision, type OpenMemory, readDocumentByPath } from './OpenMemory.ts'
import { restore, trashFile, trashWithoutRebuild } from './trash.ts'

/** Takes back one recorded change. That is a change itself, and can be undone in turn. */
export async function undo(memory: OpenMemory, token: string): Promise<MemoryMutation> {
  const record = await findRecord(memory, token)
  const { operation, beforePath, afterPath, beforeRevision } = record
  if (operation === 'trash') return restore(memory, token)
  if (operation === 'move' && beforePath !== null && afterPath !== null) {
    const { revision } = await findChanged(memory, record, afterPath)
    return moveFile(memory, afterPath, beforePath, revision)
  }
  if (operation === 'create' && afterPath !== null) {
    const document = await findChanged(memory, record, afterPath)
    return trashFile(memory, document, document.revision)
  }
  if (operation === 'write' && beforeRevision !== null && afterPath !== null)
    return undoWrite(memory, record, afterPath, beforeRevision)
  throw new ProductError('unsupported', 'This mutation cannot be undone')
}

/** Takes back several changes, in the order given. Those done before a failure stay done. */
export async function undoBatch(memory: OpenMemory, tokens: string[]) {
  const mutations: MemoryMutation[] = []
  const trashed: string[] = []
  try {
    for (const token of tokens) {
      const record = await findRecord(memory, token)
      const { operation, afterPath } = record
      if (operation === 'create' && afterPath !== null) {
        const document = await readDocumentByPath(memory, afterPath)
        assertUnchangedSince(record, document.revision)
        mutations.push(await trashWithoutRebuild(memory, document, document.revision))
        trashed.push(afterPath)
      } else mutations.push(await undo(memory, token))
    }
  } finally {
    await memory.index.refreshSaved(trashed)
  }
  return mutations
}

/**
 * Takes back each of these changes whose document still is as the change left it, in the order given.
 * The others have been edited since, and keep that: their paths are given, too. So is how many tokens
 * have no record, as those of changes that a crash or a full disk kept from being made.
 */
export async function undoUnchanged(memory: OpenMemory, tokens: string[]) {
  const mutations: MemoryMutation[] = []
  const kept = new Set<string>()
  const written: string[] = []
  let unrecorded = 0
  try {
    for (const token of tokens) {
      const record = await memory.history.find(token)
      if (!record) {
        unrecorded += 1
        continue
      }
      const path = record.afterPath ?? record.beforePath!
      if (await isAsBefore(memory, record)) continue
      try {
        if (record.operation === 'write') {
          const rewrite = rewriteWithoutRebuild
          // First, for the file may be back although what notes it fails.
          written.push(path)
          mutations.push(await undoWrite(memory, record, path, record.beforeRevision!, rewrite))
        } else mutations.push(await undo(memory, token))
      } catch (failure) {
        const isEdited =
          failure instanceof ProductError && ['conflict', 'not-found'].includes(failure.code)
        if (!isEdited) throw failure
        kept.add(path)
      }
    }
  } finally {
    await memory.index.refreshSaved(written)
  }
  return { mutations, kept: [...kept], unrecorded }
}

/** Whether a change was never made, or somebody has taken it back already. */
async function isAsBefore(
  { folder }: OpenMemory,
  { beforePath, beforeRevision, afterPath }: MutationRecord,
) {
  const revisionAt = async (path: string) => {
    const file = await folder.read(path)
    return file ? sha256Hex(file.text) : null
  }
  if (beforePath !== null && (await revisionAt(beforePath)) !== beforeRevision) return false
  return afterPath === null || afterPath === beforePath || (await revisionAt(afterPath)) === null
}

async function findRecord({ history }: OpenMemory, token: string) {
  const record = await history.find(token)
  if (record) return record
  throw new ProductError('not-found', 'Undo record not found')
}

/** The document as the change left it. */
async function findChanged(memory: OpenMemory, record: MutationRecord, path: string) {
  const document = await readDocumentByPath(memory, path)
  assertExpectedRevision(document, record.afterRevision ?? '')
  if (document.id !== record.documentId)
    throw new ProductError('conflict', 'The original memory was replaced.', { path })
  return document
}

function undoWrite(
  memory: OpenMemory,
  record: MutationRecord,
  path: string,
  beforeRevision: string,
  rewrite = rewriteDocument,
) {
  return memory.edits.run(pathKey(path), async () => {
    const editable = await readEditable(memory, path)
    assertUnchangedSince(record, editable.document.revision)
    const text = await memory.history.readContent(beforeRevision)
    return rewrite(memory, editable, text)
  })
}

function assertUnchangedSince({ afterRevision, afterPath }: MutationRecord, revision: string) {
  if (revision === afterRevision) return
  const message = 'The document changed after this mutation'
  throw new ProductError('conflict', message, { path: afterPath })
}
