import { randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import * as z from 'zod'
import { ifPresent } from '../../shared/errors/ifPresent.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import type { DescribedDocument } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import { assertPathIsFree } from './documentPlaces.ts'
import type { MemoryFolder } from './MemoryFolder.ts'
import { isToken } from './MutationHistory.ts'
import { pathKey } from './memoryPaths.ts'
import { assertMutationScopeCurrent } from './mutationScope.ts'
import {
  assertExpectedRevision,
  findDocument,
  type OpenMemory,
  readDocumentByPath,
} from './OpenMemory.ts'
import { writeTextFile } from './writeTextFile.ts'

/** A document in the trash. Its token also names the change that put it there. */
export const trashRecordSchema = z.object({
  token: z.string(),
  documentId: z.string(),
  originalPath: z.string(),
  revision: z.string(),
  trashedAt: z.string().refine((time) => !Number.isNaN(Date.parse(time))),
})
type TrashRecord = z.infer<typeof trashRecordSchema>

const occupied = 'The original path is occupied'

export async function trash(memory: OpenMemory, documentId: string, expectedRevision: string) {
  return trashFile(memory, findDocument(memory, documentId), expectedRevision)
}

export async function trashFile(
  memory: OpenMemory,
  document: DescribedDocument,
  expectedRevision: string,
) {
  const mutation = await trashWithoutRebuild(memory, document, expectedRevision)
  await memory.index.refreshSaved([document.path])
  return mutation
}

/** Moves the document's file to the trash. The index still has to take it out. */
export function trashWithoutRebuild(
  memory: OpenMemory,
  { path }: DescribedDocument,
  expectedRevision: string,
) {
  return memory.edits.run(pathKey(path), async () => {
    const document = await readDocumentByPath(memory, path)
    assertExpectedRevision(document, expectedRevision)
    const { id: documentId, revision } = document
    const token = randomUUID()
    const record: TrashRecord = {
      token,
      documentId,
      originalPath: document.path,
      revision,
      trashedAt: new Date().toISOString(),
    }
    const prepared = await memory.history.prepare({
      mutationId: token,
      documentId,
      operation: 'trash',
      beforePath: document.path,
      afterPath: null,
      beforeRevision: revision,
      afterRevision: null,
    })
    const { recordFile, contentFile } = trashEntry(memory.folder, token)
    const file = await memory.folder.locate(path)
    await writeTextFile(recordFile, JSON.stringify(record, null, 2))
    await assertMutationScopeCurrent()
    await rename(file, contentFile)
    return memory.history.confirm(prepared)
  })
}

export async function restore(memory: OpenMemory, token: string) {
  const { folder, history, index } = memory
  if (!isToken(token)) throw new ProductError('validation-failed', 'Invalid trash token')
  const { entry, recordFile, contentFile } = trashEntry(folder, token)
  // A crash may have left the record of an entry whose document was already back.
  if (!(await pathExists(recordFile)) || !(await pathExists(contentFile)))
    throw new ProductError('not-found', 'Trash record not found')
  const record = trashRecordSchema.parse(JSON.parse(await readFile(recordFile, 'utf8')))
  const content = await readFile(contentFile)
  const text = content.toString('utf8')
  if (record.token !== token || sha256Hex(text) !== record.revision) {
    const message = 'The saved trash content could not be verified.'
    throw new ProductError('uncertain-outcome', message)
  }
  const { originalPath, documentId, revision } = record
  const target = await folder.locate(originalPath)
  await assertPathIsFree(memory, originalPath, occupied)
  await mkdir(dirname(target), { recursive: true })
  const prepared = await history.prepare({
    documentId,
    operation: 'create',
    beforePath: null,
    afterPath: originalPath,
    beforeRevision: null,
    afterRevision: revision,
  })
  await assertPathIsFree(memory, originalPath, occupied)
  if (!content.equals(await readFile(contentFile)))
    throw new ProductError('conflict', 'The saved trash content changed before restore.')
  await assertMutationScopeCurrent()
  await rename(contentFile, target)
  // Without its content the entry means nothing, so it may stay if need be.
  await rm(entry, { recursive: true, force: true }).catch(() => {})
  const mutation = await history.confirm(prepared)
  await index.refreshSaved([originalPath])
  return mutation
}

/** Where the documents lay that these changes put into the trash, and that were deleted there for good. */
export async function findPurged({ folder, history, index }: OpenMemory, tokens: string[]) {
  const paths: string[] = []
  for (const token of tokens) {
    const record = await history.find(token)
    const isPurged =
      record?.operation === 'trash' &&
      // A change that a crash prevented has left its document in its place.
      !index.documents.withId(record.documentId).length &&
      !(await pathExists(trashEntry(folder, token).contentFile))
    if (isPurged) paths.push(record.beforePath!)
  }
  return paths
}

export function trashEntry(folder: MemoryFolder, token: string) {
  const entry = folder.productPath('trash', token)
  return { entry, recordFile: join(entry, 'record.json'), contentFile: join(entry, 'content.md') }
}

/** The tokens of trashed documents whose time in the trash is over. */
export async function* expiredTrash(memory: OpenMemory, days: number, signal?: AbortSignal) {
  const trash = memory.folder.productPath('trash')
  // Restored backups and copies by other programs come without their empty folders.
  if (!(await pathExists(trash))) return
  for (const entry of await readdir(trash, { withFileTypes: true })) {
    signal?.throwIfAborted()
    if (!entry.isDirectory()) continue
    const record = await retentionRecord(memory, entry.name)
    if (record && Date.now() - Date.parse(record.trashedAt) >= days * 86_400_000) yield record
  }
}

/** Deletes an expired entry, unless it was restored or replaced since it was read. */
export async function purgeTrashEntry(memory: OpenMemory, expired: TrashRecord) {
  const { token, documentId } = expired
  const record = await retentionRecord(memory, token)
  if (!isSameJson(record, expired)) return false
  await assertMutationScopeCurrent()
  await rm(trashEntry(memory.folder, token).entry, { recursive: true, force: true })
  const purgedAt = new Date().toISOString()
  await memory.history.appendLedger('trash-purge', { token, documentId, purgedAt })
  return true
}

/** The record of a trash entry, or nothing when the folder holds no valid one. */
async function retentionRecord(memory: OpenMemory, token: string) {
  const { recordFile } = trashEntry(memory.folder, token)
  if (!(await pathExists(recordFile))) return undefined
  const text = (await ifPresent(memory.retentionReader.read(recordFile))) ?? ''
  try {
    const record = trashRecordSchema.parse(JSON.parse(text))
    return record.token === token ? record : undefined
  } catch {
    return undefined
  }
}
