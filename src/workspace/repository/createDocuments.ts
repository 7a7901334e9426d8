import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { inParallel } from '../../shared/inParallel.ts'
import { textList } from '../../shared/memory/classifyMemoryDocument.ts'
import { isFinalizedMeeting } from '../../shared/memory/documentRoles.ts'
import { documentTitle } from '../../shared/memory/documentText.ts'
import type { Frontmatter, MemoryKind, MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { assertPathIsFree, defaultPath, journalPath } from './documentPlaces.ts'
import { documentText } from './editDocument.ts'
import { meetingLineOperation } from './meetingLine.ts'
import { normalizeMemoryPath, pathKey } from './memoryPaths.ts'
import type { OpenMemory } from './OpenMemory.ts'
import { commitTransaction, type TransactionOperation } from './transactions.ts'
import { writeTextFile } from './writeTextFile.ts'

export interface CreationRequest {
  kind: MemoryKind
  title: string
  markdown: string
  frontmatter?: Frontmatter
  path?: string
  documentId?: string
}

const occupied = 'A memory document already exists at this path'

/** Creates a document, and gives the paths that the index has yet to take in. */
export async function createWithoutRebuild(memory: OpenMemory, request: CreationRequest) {
  const { folder, history, index } = memory
  const { kind, title, markdown } = request
  const id = request.documentId ?? randomUUID()
  if (index.documents.isReserved(id)) {
    const message =
      'This memory ID already belongs to another document. Use a new ID for a new memory.'
    throw new ProductError('conflict', message, { documentId: id })
  }
  const path = normalizeMemoryPath(request.path ?? placeOf(memory, request, id))
  await folder.assertNameable(path)
  return memory.edits.run(pathKey(path), async () => {
    await assertPathIsFree(memory, path, occupied)
    const frontmatter = newFrontmatter(request, id)
    const afterContent = documentText(frontmatter, markdown)
    const operations: TransactionOperation[] = [{ path, beforeContent: null, afterContent }]
    if (isFinalizedMeeting(kind, frontmatter)) {
      const line = await meetingLineOperation(memory, { id, title, path })
      if (line.beforeContent !== line.afterContent) operations.push(line)
    }
    const prepared = await history.prepare({
      documentId: id,
      operation: 'create',
      beforePath: null,
      afterPath: path,
      beforeRevision: null,
      afterRevision: sha256Hex(afterContent),
    })
    await commitTransaction(folder, history, operations)
    const mutation = await history.confirm(prepared)
    index.documents.reserve([id, ...textList(frontmatter.consolidatedIds ?? [])], path)
    return { mutation, paths: operations.map(({ path }) => path) }
  })
}

export async function create(memory: OpenMemory, request: CreationRequest) {
  const { mutation, paths } = await createWithoutRebuild(memory, request)
  await memory.index.refreshSaved(paths)
  return mutation
}

/**
 * Creates notes about sources, all or none. They can be made again from the sources, so they have no
 * history.
 */
export async function createGeneratedSources(memory: OpenMemory, requests: CreationRequest[]) {
  const { folder, index } = memory
  const notes = planSources(memory, requests)
  const written: string[] = []
  const failures: unknown[] = []
  await inParallel(notes, async ({ path, text }) => {
    if (failures.length) return
    try {
      await folder.assertNameable(path)
      const file = await folder.locate(path)
      const beforeReplacing = () => assertPathIsFree(memory, path, occupied)
      await writeTextFile(file, text, { beforeReplacing })
      written.push(file)
    } catch (failure) {
      // Thrown only when nothing is under way any more: what was written has to go.
      failures.push(failure)
    }
  })
  if (failures.length) await Promise.all(written.map((file) => rm(file, { force: true })))
  await index.refreshSaved(notes.map(({ path }) => path))
  if (failures.length) throw failures[0]
}

/** The path and text of each note, none of which may be taken by another one. */
function planSources({ index }: OpenMemory, requests: CreationRequest[]) {
  const [ids, keys] = [new Set<string>(), new Set<string>()]
  return requests.map((request) => {
    if (request.frontmatter?.artifactRole !== 'source' || !request.path) {
      const message = 'Generated-source writes require a source role and explicit path.'
      throw new ProductError('validation-failed', message)
    }
    const path = normalizeMemoryPath(request.path)
    const ownId = request.frontmatter.id
    const id = typeof ownId === 'string' ? ownId : randomUUID()
    if (keys.has(pathKey(path))) throw new ProductError('conflict', occupied, { path })
    if (ids.has(id) || index.documents.isReserved(id)) {
      const message =
        'This memory ID already belongs to another document. Use a new ID for the new source.'
      throw new ProductError('conflict', message, { documentId: id })
    }
    ids.add(id)
    keys.add(pathKey(path))
    return { path, text: documentText(newFrontmatter(request, id), request.markdown) }
  })
}

interface BatchSteps {
  create: (request: CreationRequest) => Promise<{ mutation: MemoryMutation; paths: string[] }>
  refresh: (paths: string[]) => Promise<void>
  /** Takes back what was created, newest first. */
  undo: (tokens: string[]) => Promise<unknown>
}

/** Creates documents as they come, and takes all of them back when one fails. */
export async function createBatchStream(
  requests: AsyncIterable<CreationRequest> | Iterable<CreationRequest>,
  { create, refresh, undo }: BatchSteps,
) {
  const mutations: MemoryMutation[] = []
  const created: string[] = []
  const usedIds = new Set<string>()
  try {
    for await (const request of requests) {
      if (request.documentId !== undefined && usedIds.has(request.documentId))
        throw new ProductError('conflict', 'A creation batch cannot reuse a memory ID.')
      const { mutation, paths } = await create(request)
      usedIds.add(mutation.documentId)
      mutations.push(mutation)
      created.push(...paths)
    }
    await refresh(created)
    return mutations
  } catch (failure) {
    await undo(mutations.map(({ mutationId }) => mutationId).reverse())
    throw failure
  }
}

function placeOf({ folder }: OpenMemory, request: CreationRequest, id: string) {
  const { kind, title, frontmatter } = request
  const date = frontmatter?.date
  return kind === 'journal' && typeof date === 'string'
    ? journalPath(folder.manifest, date)
    : defaultPath(folder.manifest, kind, title, id)
}

function newFrontmatter(request: CreationRequest, id: string): Frontmatter {
  const { kind, title, frontmatter = {}, markdown } = request
  const now = new Date().toISOString()
  // Without a title or a heading of its own, the document would be called like its file.
  const isUntitled = !documentTitle('', frontmatter, markdown)
  return {
    ...(isUntitled && { title }),
    ...frontmatter,
    id,
    type: kind,
    schemaVersion: 1,
    createdAt: now,
    updatedAt: now,
  }
}
