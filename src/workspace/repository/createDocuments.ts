/*
 * Makes new memory documents: one at a time, many together, as generated notes without history, or
 * from a stream. The variants share the choice of path and the front matter, and they refuse an ID
 * or a path that is taken. Where history is kept, the order is fixed: prepare the record, commit
 * the files, confirm the record, reserve the IDs, then refresh the index. Checks on the disk are
 * made under the lock of the path, or just before the file is written.
 */
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { textList } from '../../shared/memory/classifyMemoryDocument.ts'
import { isFinalizedMeeting } from '../../shared/memory/documentRoles.ts'
import { documentTitle } from '../../shared/memory/documentText.ts'
import type { Frontmatter, MemoryKind, MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { MutationRecord } from '../../shared/records/memoryChanges.ts'
import { assertPathIsFree, defaultPath, journalPath } from './documentPlaces.ts'
import { documentText } from './editDocument.ts'
import { forAll } from './forAll.ts'
import { meetingLineOperation } from './meetingLine.ts'
import { normalizeMemoryPath, pathKey } from './memoryPaths.ts'
import { editTogether, type OpenMemory } from './OpenMemory.ts'
import { commitTransaction, rollBack, type TransactionOperation } from './transactions.ts'
import { writeTextFile } from './writeTextFile.ts'

/**
 * Without a path one is derived from the kind, title and ID, and without a documentId a random one
 * is used. An id inside the front matter is overwritten, except that generated sources take it as
 * their documentId.
 */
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
  await folder.locateNew(path)
  // The path is checked inside the lock. Checked before it, two creations of the same path could
  // both find it free.
  return memory.edits.run(pathKey(path), async () => {
    await assertPathIsFree(memory, path, occupied)
    const frontmatter = newFrontmatter(request, id)
    const afterContent = documentText(frontmatter, markdown)
    const operations: TransactionOperation[] = [{ path, beforeContent: null, afterContent }]
    // The journal line joins the same transaction as the meeting, so the two are committed
    // together. Equal contents mean that today's journal has the line already, and then the
    // journal is left alone.
    if (isFinalizedMeeting(kind, frontmatter)) {
      const line = await meetingLineOperation(memory, { id, title, path })
      if (line.beforeContent !== line.afterContent) operations.push(line)
    }
    // The record is prepared before any file appears and confirmed only once the files are in
    // place. In the other order, a crash could leave a document that the history knows nothing of.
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
    // Reserved here and not left to the index refresh, which a batch puts off to its end: the next
    // request must already find these IDs taken. The IDs a document consolidates are blocked along
    // with its own.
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
 * Creates documents, all or none, also after a crash: for whoever can make them again. Finalized
 * meetings aren't among them, since each also changes the journal.
 */
export async function createTogether(memory: OpenMemory, requests: CreationRequest[]) {
  // An empty list returns before any lock or record, so it leaves no trace on disk.
  if (requests.length === 0) return []
  const { folder, history, index } = memory
  // Planning compares the requests with each other and with the reserved IDs before anything is
  // written, so a clash between two of them costs no cleaning up.
  const planned = planTogether(memory, requests, 'a new memory')
  for (const { path, frontmatter, kind } of planned) {
    if (isFinalizedMeeting(kind, frontmatter))
      throw new ProductError('unsupported', 'Finalized meetings are created one by one.', { path })
    await folder.locateNew(path)
  }
  const paths = planned.map(({ path }) => path)
  return editTogether(memory, paths, async () => {
    // Keyed by path because the work runs side by side and ends in any order. Planning has made
    // sure that no two paths are the same.
    const prepared = new Map<string, MutationRecord>()
    await forAll(planned, async ({ id, path, text }) => {
      await assertPathIsFree(memory, path, occupied)
      const mutation = await history.prepare({
        documentId: id,
        operation: 'create',
        beforePath: null,
        afterPath: path,
        beforeRevision: null,
        afterRevision: sha256Hex(text),
      })
      prepared.set(path, mutation)
    })
    const operations = planned.map(({ path, text }) => ({
      path,
      beforeContent: null,
      afterContent: text,
    }))
    await commitTransaction(folder, history, operations, { isRepeatable: true })
    const mutations = new Map<string, MemoryMutation>()
    try {
      await forAll(paths, async (path) => {
        mutations.set(path, await history.confirm(prepared.get(path)!))
      })
    } catch (failure) {
      // The files are in place by now, so a failed confirmation has to take them back. forAll
      // throws only when no confirmation is running any more, so nothing competes with the
      // rollback.
      await rollBack(folder, operations)
      throw failure
    }
    for (const { id, path, frontmatter } of planned)
      index.documents.reserve([id, ...textList(frontmatter.consolidatedIds ?? [])], path)
    await index.refreshSaved(paths, planned)
    // Follows the order of the requests, not the order in which the confirmations ended.
    return paths.map((path) => mutations.get(path)!)
  })
}

/**
 * Creates notes about sources, all or none. They can be made again from the sources, so they have no
 * history.
 */
export async function createGeneratedSources(memory: OpenMemory, requests: CreationRequest[]) {
  const { folder, index } = memory
  const notes = planSources(memory, requests)
  const paths = notes.map(({ path }) => path)
  const written: string[] = []
  try {
    await forAll(notes, async ({ path, text }) => {
      const file = await folder.locateNew(path)
      // Handed to the writer to run right before the file is put in place, which leaves less time
      // for another document to take the path than a check up front would.
      const beforeReplacing = () => assertPathIsFree(memory, path, occupied)
      await writeTextFile(file, text, { beforeReplacing })
      // Noted only after the write succeeded. The cleanup below therefore removes files made by
      // this call, and not a document that was found at one of the paths.
      written.push(file)
    })
  } catch (failure) {
    await Promise.all(written.map((file) => rm(file, { force: true })))
    await index.refreshSaved(paths)
    throw failure
  }
  await index.refreshSaved(paths, notes)
}

/**
 * The ID comes from the front matter when it is a string. Any other value, such as the number 7,
 * becomes undefined, and planning then picks a random ID.
 */
function planSources(memory: OpenMemory, requests: CreationRequest[]) {
  const sources = requests.map((request) => {
    if (request.frontmatter?.artifactRole !== 'source' || !request.path) {
      const message = 'Generated-source writes require a source role and explicit path.'
      throw new ProductError('validation-failed', message)
    }
    const { id } = request.frontmatter
    return { ...request, documentId: typeof id === 'string' ? id : undefined }
  })
  return planTogether(memory, sources, 'the new source')
}

/** The path and text of each document, neither of which may belong to another one. */
function planTogether(memory: OpenMemory, requests: CreationRequest[], what: string) {
  // Paths are compared by their key, so "Tasks/Note 1.md" and "tasks/NOTE 1.md" in one call are a
  // conflict. Nothing here waits or writes, so a refusal leaves the disk as it was.
  const [ids, keys] = [new Set<string>(), new Set<string>()]
  return requests.map((request) => {
    const { kind, markdown, documentId: id = randomUUID() } = request
    const path = normalizeMemoryPath(request.path ?? placeOf(memory, request, id))
    if (keys.has(pathKey(path))) throw new ProductError('conflict', occupied, { path })
    if (ids.has(id) || memory.index.documents.isReserved(id)) {
      const message = `This memory ID already belongs to another document. Use a new ID for ${what}.`
      throw new ProductError('conflict', message, { documentId: id })
    }
    ids.add(id)
    keys.add(pathKey(path))
    const frontmatter = newFrontmatter(request, id)
    return { id, kind, path, frontmatter, text: documentText(frontmatter, markdown) }
  })
}

/**
 * The caller supplies the steps. Creating leaves the index behind and gives the paths it still
 * lacks, which are refreshed once for the whole batch.
 */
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
      // Looks at the IDs used so far, random ones included. If the third request repeats the ID of
      // the first, it isn't created, and the first two are taken back.
      if (request.documentId !== undefined && usedIds.has(request.documentId))
        throw new ProductError('conflict', 'A creation batch cannot reuse a memory ID.')
      const { mutation, paths } = await create(request)
      usedIds.add(mutation.documentId)
      mutations.push(mutation)
      created.push(...paths)
    }
    // Still inside the try, so a failed refresh also takes back the whole batch.
    await refresh(created)
    return mutations
  } catch (failure) {
    // Mutation IDs serve as undo tokens. After m1, m2 and m3 the order is m3, m2, m1, so each undo
    // meets the state its creation left.
    await undo(mutations.map(({ mutationId }) => mutationId).reverse())
    throw failure
  }
}

/**
 * A journal entry dated 2024-05-07 goes to 2024/05/2024-05-07.md in the journal folder. Without a
 * date string it is placed like other kinds: the title "Café plan" with an ID starting 1a2b3c4d
 * becomes cafe-plan-1a2b3c4d.md.
 */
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
  // The order of the spreads decides who wins: the caller's fields replace the title, but can't
  // replace the ID, type, schema version or times.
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
