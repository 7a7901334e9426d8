import { realpath } from 'node:fs/promises'
import { hostname } from 'node:os'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import type {
  DescribedDocument,
  FrontmatterDiagnostic,
  IndexedDocument,
  MemoryDocument,
  MemoryKind,
  MemoryMutation,
  MemorySearchRequest,
} from '../../shared/memory/memoryDocument.ts'
import { Notices } from '../../shared/Notices.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { MemoryEffect, ReadExpectation } from '../../shared/records/memoryChanges.ts'
import type { MemoryFileChange, MemoryProblems } from '../../shared/records/memoryRepository.ts'
import { sharedWriteCoordinator } from '../coordination/sharedWriteCoordinator.ts'
import type {
  WorkspaceWriteCoordinator,
  WriteTurnOptions,
} from '../coordination/WorkspaceWriteCoordinator.ts'
import { readTextFile } from '../readTextFile.ts'
import { assertReadExpectations } from './assertReadExpectations.ts'
import {
  append,
  link,
  move,
  type PatchRequest,
  patch,
  type VerificationRequest,
  verify,
} from './changeDocuments.ts'
import {
  type CreationRequest,
  create,
  createBatchStream,
  createGeneratedSources,
  createTogether,
  createWithoutRebuild,
} from './createDocuments.ts'
import { DocumentCache } from './DocumentCache.ts'
import { MemoryFolder } from './MemoryFolder.ts'
import { MemoryIndex } from './MemoryIndex.ts'
import { MutationHistory } from './MutationHistory.ts'
import { currentTimezone, repairMeetingBreadcrumb } from './meetingLine.ts'
import { inspectEffect, readbackEffects } from './memoryEffects.ts'
import { listRelationships } from './memoryRelationships.ts'
import { type JournalChoice, withMutationJournal } from './mutationScope.ts'
import { findDocument, type OpenMemory, readDocument, readDocumentByPath } from './OpenMemory.ts'
import { patchBatch, repairTexts, type TextRepair } from './repairDocuments.ts'
import { searchMemory } from './searchMemory.ts'
import { recoverTransactions } from './transactions.ts'
import { expiredTrash, findPurged, purgeTrashEntry, restore, trash } from './trash.ts'
import { undo, undoBatch, undoUnchanged } from './undo.ts'
import { validateMemory } from './validateMemory.ts'
import { type VerificationOptions, verifyMutation } from './verifyMutation.ts'
import type { WordsFile } from './WordsFile.ts'

interface Needs {
  /** The zone in which the user lives; without one, the workspace's own setting counts. */
  timezone?: () => string | undefined
  /** Names this computer's index among those of others that share the workspace. */
  deviceKey?: string
  writes?: Pick<WorkspaceWriteCoordinator, 'isHeld' | 'run'>
  /** Reads trash records for the daily tidy; may give up on a drive that hangs. */
  retentionReader?: { read(path: string): Promise<string> }
  /** Keeps documents from one opening to the next one. */
  cache?: DocumentCache
  /** Keeps their words while nobody searches; without it, they stay in memory. */
  words?: WordsFile
}

/**
 * The memory of the open workspace. Everything reads and changes memory through it, so that no change
 * is lost, each can be undone, and readers see at once what was changed.
 */
export class MemoryRepository {
  #needs: Required<Omit<Needs, 'words'>> & Pick<Needs, 'words'>
  #memory: OpenMemory | undefined
  #notices = new Notices<{ changed: () => void; unnoticed: (path: string) => void }>()
  /** How many changes wait for their turn or are under way. */
  #pendingWrites = 0

  constructor({
    timezone = () => undefined,
    deviceKey = sha256Hex(hostname()).slice(0, 16),
    writes = sharedWriteCoordinator,
    retentionReader = { read: readTextFile },
    cache = new DocumentCache(),
    words,
  }: Needs = {}) {
    this.#needs = { timezone, deviceKey, writes, retentionReader, cache, words }
  }

  /**
   * Serves another workspace from now on, or the same one read anew. Gives where its documents lay
   * when they were last read, be it by an earlier run of the application.
   */
  async open(workspace: string) {
    const root = await realpath(workspace)
    if (this.#pendingWrites > 0 && root !== this.#memory?.folder.workspace) {
      const message = 'Finish saving before switching this repository to another workspace.'
      throw new ProductError('conflict', message)
    }
    return this.#readInTurn(root, async (hasTurn) => {
      const folder = await MemoryFolder.open(root)
      const interrupted = hasTurn ? await recoverTransactions(folder) : []
      const current = this.#memory
      const memory = current?.folder.workspace === root ? current : this.#connect(folder)
      // A workspace that cannot be read leaves the present one open, whole.
      const places = await memory.index.build(folder)
      if (hasTurn) await folder.removeLeftovers()
      memory.folder = folder
      memory.interruptedChanges.push(...interrupted)
      this.#memory = memory
      return places
    })
  }

  /** Where in this workspace the documents of each kind lie. */
  get manifest() {
    return this.#opened().folder.manifest
  }

  /** The zone whose date a new journal entry has. */
  timezone() {
    const { timezone, folder } = this.#opened()
    return currentTimezone(timezone(), folder.manifest)
  }

  // Reading. Nothing here waits for changes under way.

  async read(documentId: string) {
    return readDocument(this.#opened(), documentId)
  }

  async readByPath(path: string) {
    return readDocumentByPath(this.#opened(), path)
  }

  /**
   * The whole documents, by the batch and as their files are now: a text may be newer than what was
   * indexed, and then has another revision. What is gone or cannot be read is left out.
   */
  readByBatch(documents: IndexedDocument[]) {
    return this.#opened().index.readByBatch(documents)
  }

  /** The same for whoever needs a few together. */
  async readWhole(documents: IndexedDocument[]) {
    const whole: MemoryDocument[] = []
    for await (const batch of this.readByBatch(documents)) whole.push(...batch)
    return whole
  }

  /** The document as it was indexed, for whoever looks at many and writes none. */
  async readIndexed(documentId: string) {
    return findDocument(this.#opened(), documentId)
  }

  /** All memories but notes about sources, by title. */
  async list(kind?: MemoryKind) {
    const { memories } = this.#opened().index.lists()
    return memories.filter((document) => !kind || document.kind === kind)
  }

  async listSources() {
    return [...this.#opened().index.lists().sources]
  }

  /** Every indexed document, sources too. */
  snapshot() {
    return this.#memory?.index.documents.all() ?? []
  }

  /** Changes whenever the indexed documents do. */
  indexRevision() {
    return this.#opened().index.revision
  }

  /** Tells of each change of the indexed documents, unless it concerns notes about sources alone. */
  onChange(listener: () => void) {
    return this.#notices.on('changed', listener)
  }

  /** Tells of a document whose file turns out to have another text than was indexed. */
  onUnnoticedChange(listener: (path: string) => void) {
    return this.#notices.on('unnoticed', listener)
  }

  /** What is wrong with the front matter of documents, by their paths. */
  frontmatterProblems() {
    const { documents } = this.#opened().index
    return documents
      .all()
      .flatMap(({ path, frontmatterProblems }): [string, FrontmatterDiagnostic[]][] =>
        frontmatterProblems ? [[path, frontmatterProblems]] : [],
      )
  }

  async listRelationships(documentId: string) {
    const memory = this.#opened()
    const source = await readDocument(memory, documentId)
    return listRelationships(memory.index, source, ({ path }) => readDocumentByPath(memory, path))
  }

  async search(query: MemorySearchRequest) {
    return this.#memory ? searchMemory(this.#memory.index, query) : []
  }

  resolveLink(link: string, source: DescribedDocument) {
    return this.#memory?.index.links.resolve(link, source)
  }

  async validate() {
    return validateMemory(this.#opened().index)
  }

  /** What the user has to know of the files, since only they can mend it. */
  problems(): MemoryProblems {
    const { index, interruptedChanges } = this.#opened()
    const { unreadable, nameClashes } = index.fileProblems
    return {
      interruptedChanges: [...interruptedChanges],
      nameClashes: [...nameClashes.values()],
      unreadable: [...unreadable],
    }
  }

  // The index follows the files.

  /** Takes in what other programs changed, and what could not be read before. */
  refreshFilesystemChanges(changes: MemoryFileChange[], options: WriteTurnOptions = {}) {
    const { folder, index } = this.#opened()
    const refresh = () => index.refresh(changes, options.signal)
    return this.#readInTurn(folder.workspace, refresh, options)
  }

  /** For a quiet moment after an opening: lets the next one read only what has changed. */
  async saveCache() {
    await this.#memory?.index.saveCache()
  }

  /** Reads everything anew, for whoever has reason to doubt what is known. */
  rebuildDerivedState() {
    return this.#change(async ({ index }) => {
      await this.#needs.cache.forget()
      return index.build()
    })
  }

  // Changes.

  /** Runs work during which nobody else changes the workspace, in this process or another. */
  withWrite<T>(
    work: () => Promise<T>,
    {
      expectedSources,
      ...options
    }: WriteTurnOptions & { expectedSources?: ReadExpectation[] } = {},
  ) {
    return this.#inTurn(async (memory) => {
      await assertReadExpectations(memory, expectedSources)
      return work()
    }, options)
  }

  /** Lets routine work hear of every change of memory that it makes. */
  withMutationJournal<T>(journal: JournalChoice, work: () => Promise<T>) {
    return withMutationJournal(journal, work)
  }

  create(request: CreationRequest) {
    return this.#change((memory) => create(memory, request))
  }

  createBatch(requests: CreationRequest[]) {
    return this.createBatchStream(requests)
  }

  /** Creates documents as they come. Other changes may come between them. */
  async createBatchStream(requests: AsyncIterable<CreationRequest> | Iterable<CreationRequest>) {
    return createBatchStream(requests, {
      create: (request) => this.#change((memory) => createWithoutRebuild(memory, request)),
      refresh: (paths) => this.#change(({ index }) => index.refreshSaved(paths)),
      undo: (tokens) => this.undoBatch(tokens),
    })
  }

  /** Creates all or none, in one change: for documents that can be made again from their sources. */
  createTogether(requests: CreationRequest[]) {
    return this.#change((memory) => createTogether(memory, requests))
  }

  createGeneratedSource(request: CreationRequest) {
    return this.createGeneratedSources([request])
  }

  /** Thousands take one turn together, and little longer than one. */
  createGeneratedSources(requests: CreationRequest[]) {
    return this.#change((memory) => createGeneratedSources(memory, requests))
  }

  patch(request: PatchRequest & WriteTurnOptions) {
    return this.#change((memory) => patch(memory, request), request)
  }

  /** Applies all patches or none; also none when the postcondition fails. */
  patchBatch(
    items: PatchRequest[],
    postcondition?: (mutations: MemoryMutation[]) => void | Promise<void>,
  ) {
    return this.#change((memory) => patchBatch(memory, items, postcondition))
  }

  append(documentId: string, text: string, expectedRevision: string) {
    return this.#change((memory) => append(memory, documentId, text, expectedRevision))
  }

  link(
    sourceId: string,
    targetId: string,
    expectedRevision: string,
    expectedTargetRevision?: string,
  ) {
    return this.#change((memory) =>
      link(memory, sourceId, targetId, expectedRevision, expectedTargetRevision),
    )
  }

  verify(request: VerificationRequest) {
    return this.#change((memory) => verify(memory, request))
  }

  move(documentId: string, destination: string, expectedRevision: string) {
    return this.#change((memory) => move(memory, documentId, destination, expectedRevision))
  }

  repairTexts(repairs: TextRepair[]) {
    return this.#change((memory) => repairTexts(memory, repairs))
  }

  repairMeetingBreadcrumb(documentId: string) {
    return this.#change((memory) => repairMeetingBreadcrumb(memory, documentId))
  }

  // Trash and undo.

  trash(documentId: string, expectedRevision: string) {
    return this.#change((memory) => trash(memory, documentId, expectedRevision))
  }

  restore(token: string) {
    return this.#change((memory) => restore(memory, token))
  }

  undo(token: string) {
    return this.#change((memory) => undo(memory, token))
  }

  undoBatch(tokens: string[]) {
    return this.#change((memory) => undoBatch(memory, tokens))
  }

  undoUnchanged(tokens: string[]) {
    return this.#change((memory) => undoUnchanged(memory, tokens))
  }

  /**
   * Of the documents that these changes put into the trash, those that were deleted there: such changes
   * can't be undone.
   */
  findPurged(tokens: string[]) {
    return findPurged(this.#opened(), tokens)
  }

  /** Deletes for good what has been in the trash for so many days. */
  async purgeExpiredTrash(days: number, { signal }: { signal?: AbortSignal } = {}) {
    const memory = this.#opened()
    let count = 0
    for await (const expired of expiredTrash(memory, days, signal)) {
      const isPurged = await this.#change(
        async (current) => {
          signal?.throwIfAborted()
          if (current !== memory)
            throw new ProductError('cancelled', 'The retention workspace changed.')
          return purgeTrashEntry(memory, expired)
        },
        { signal },
      )
      if (isPurged) count += 1
    }
    return count
  }

  /** Whether nothing has been in the trash for so many days. */
  async verifyTrashRetention(days: number) {
    for await (const _ of expiredTrash(this.#opened(), days)) return false
    return true
  }

  // What became of recorded changes.

  async verifyMutation(mutation: MemoryMutation, options?: VerificationOptions) {
    return verifyMutation(this.#opened(), mutation, options)
  }

  inspectEffect(effect: MemoryEffect) {
    return this.#change((memory) => inspectEffect(memory, effect))
  }

  readbackEffects(effects: MemoryEffect[]) {
    return this.#change((memory) => readbackEffects(memory, effects))
  }

  /** Runs a change in the workspace's turn; at once when the caller has it already. */
  async #change<T>(work: (memory: OpenMemory) => Promise<T>, options: WriteTurnOptions = {}) {
    const memory = this.#opened()
    const isHeld = this.#needs.writes.isHeld(memory.folder.workspace)
    return isHeld ? work(memory) : this.#inTurn(work, options)
  }

  async #inTurn<T>(work: (memory: OpenMemory) => Promise<T>, { signal, waitMs }: WriteTurnOptions) {
    const { workspace } = this.#opened().folder
    this.#pendingWrites += 1
    try {
      return await this.#needs.writes.run(
        workspace,
        async () => {
          const memory = this.#opened()
          if (memory.folder.workspace === workspace) return work(memory)
          const message = 'The workspace changed before the change could be saved.'
          throw new ProductError('conflict', message)
        },
        { signal, waitMs },
      )
    } finally {
      this.#pendingWrites -= 1
    }
  }

  /** Reading also goes on without a turn where none can be had: a full disk has no room for a claim. */
  async #readInTurn<T>(
    workspace: string,
    read: (hasTurn: boolean) => Promise<T>,
    options?: WriteTurnOptions,
  ) {
    let hasTurn = false
    const work = () => {
      hasTurn = true
      return read(hasTurn)
    }
    try {
      return await this.#needs.writes.run(workspace, work, options)
    } catch (failure) {
      if (hasTurn || failure instanceof ProductError) throw failure
      return read(hasTurn)
    }
  }

  #opened() {
    if (this.#memory) return this.#memory
    throw new ProductError('internal', 'Memory repository is not open')
  }

  #connect(folder: MemoryFolder): OpenMemory {
    const { deviceKey, cache, words } = this.#needs
    return {
      folder,
      index: new MemoryIndex(
        folder,
        deviceKey,
        cache,
        words,
        () => this.#notices.emit('changed'),
        (path) => this.#notices.emit('unnoticed', path),
      ),
      history: new MutationHistory(folder),
      edits: new KeyedSerialQueue(),
      interruptedChanges: [],
      timezone: this.#needs.timezone,
      retentionReader: this.#needs.retentionReader,
    }
  }
}
