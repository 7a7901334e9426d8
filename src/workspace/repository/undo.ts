import { ProductError } from '../../shared/errors/ProductError.ts'
import type { MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import type { MutationRecord } from '../../shared/records/memoryChanges.ts'
import { moveFile } from './changeDocuments.ts'
import { readEditable, rewriteDocument } from './editDocument.ts'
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
) {
  return memory.edits.run(pathKey(path), async () => {
    const editable = await readEditable(memory, path)
    assertUnchangedSince(record, editable.document.revision)
    const text = await memory.history.readContent(beforeRevision)
    return rewriteDocument(memory, editable, text)
  })
}

function assertUnchangedSince({ afterRevision, afterPath }: MutationRecord, revision: string) {
  if (revision === afterRevision) return
  const message = 'The document changed after this mutation'
  throw new ProductError('conflict', message, { path: afterPath })
}
