import { randomUUID } from 'node:crypto'
import { compareTexts } from '../../shared/compareTexts.ts'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { inParallel } from '../../shared/inParallel.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { memoryKindForPath } from '../../shared/memory/classifyMemoryDocument.ts'
import { isSourceNote } from '../../shared/memory/documentRoles.ts'
import { isPathWithin } from '../../shared/memory/folderPaths.ts'
import { toIndexedDocument, withText } from '../../shared/memory/indexedDocument.ts'
import type { IndexedDocument, MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { LongWork } from '../../shared/node/LongWork.ts'
import { readMemoryDocument } from '../../shared/node/memory/readMemoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type {
  MemoryFileChange,
  MemoryIdentityRecord,
  MemoryRefreshResult,
} from '../../shared/records/memoryRepository.ts'
import type { DocumentCache } from './DocumentCache.ts'
import { DocumentIdentities } from './DocumentIdentities.ts'
import { DocumentLinks } from './DocumentLinks.ts'
import { type DocumentChanges, DocumentTable } from './DocumentTable.ts'
import { DocumentWords } from './DocumentWords.ts'
import { FileProblems } from './FileProblems.ts'
import { IndexFiles, type WriteOptions } from './IndexFiles.ts'
import type { DocumentFile, MemoryFolder } from './MemoryFolder.ts'
import { isMarkdownPath, isMemoryPath, normalizeMemoryPath, pathKey } from './memoryPaths.ts'
import type { WordsFile } from './WordsFile.ts'

/**
 * Knows every document of a workspace's memory as it was when last published. Readers wait for
 * nothing: a publish changes at once all that they see.
 */
export class MemoryIndex {
  /** Another one after every publish, for those who keep what they derived from the documents. */
  revision: string = randomUUID()
  readonly documents = new DocumentTable()
  readonly links = new DocumentLinks(this.documents)
  readonly words: DocumentWords
  fileProblems = new FileProblems()
  #folder: MemoryFolder
  #files: IndexFiles
  #cache: DocumentCache
  #identities = new DocumentIdentities()
  /** Where the documents lay before, once the ids that they had are remembered. */
  #recalled: Promise<MemoryIdentityRecord[]> | undefined
  #lists: { memories: IndexedDocument[]; sources: IndexedDocument[] } | undefined
  /** Ids of documents that the application has changed itself since the last refresh. */
  #saved = new Set<string>()
  #publishing = new KeyedSerialQueue()
  /** What the application has saved and the index has yet to take in, with the texts that are known. */
  #unpublished:
    | { texts: Map<string, DocumentFile | undefined>; published: Promise<void> }
    | undefined
  #onMemoryChange: () => void
  #onUnnoticedChange: (path: string) => void

  constructor(
    folder: MemoryFolder,
    deviceKey: string,
    cache: DocumentCache,
    words: WordsFile | undefined,
    onMemoryChange = () => {},
    /** Called when a file turns out to have another text than was indexed. */
    onUnnoticedChange: (path: string) => void = () => {},
  ) {
    this.#folder = folder
    this.#cache = cache
    this.#onMemoryChange = onMemoryChange
    this.#onUnnoticedChange = onUnnoticedChange
    this.#files = new IndexFiles(this.documents, deviceKey)
    const read = (documents: IndexedDocument[]) => this.readByBatch(documents)
    this.words = new DocumentWords(this.documents, read, words)
  }

  /** Memory proper and the notes about sources, each sorted by title. */
  lists() {
    if (!this.#lists) {
      // Those of one title must not change places from start to start.
      const byTitle = this.documents
        .all()
        .sort((a, b) => compareTitles(a.title, b.title) || compareTexts(a.path, b.path))
      const sources = new Set(byTitle.filter(isSourceNote))
      const memories = byTitle.filter((document) => !sources.has(document))
      this.#lists = { memories, sources: [...sources] }
    }
    return this.#lists
  }

  /** The document that this text makes at this path, whether it is indexed yet or not. */
  async parse(file: DocumentFile) {
    const { path, text } = file
    const document = this.#read(this.#folder, file)
    await this.#nameDocuments(this.#folder, new Map([[pathKey(path), document]]))
    return withText(document, text)
  }

  /**
   * The whole documents, by the batch and as their files are now: a text may be newer than what was
   * indexed, and then has another revision. What is gone or cannot be read is left out.
   */
  async *readByBatch(documents: IndexedDocument[]): AsyncGenerator<MemoryDocument[]> {
    const folder = this.#folder
    for await (const batch of folder.readUnchanged(documents)) {
      const whole: MemoryDocument[] = []
      for (const document of batch) {
        if ('markdown' in document) {
          whole.push(document)
          continue
        }
        const file = await folder.readUnlinked(document.path).catch(() => undefined)
        if (!file) continue
        this.#onUnnoticedChange(document.path)
        whole.push(await this.parse(file))
      }
      yield whole
    }
    await folder.assertPresent()
  }

  /**
   * Reads every document anew; with another folder when its manifest has changed. Gives where the
   * documents lay before, if any has changed since the last opening.
   */
  build(folder = this.#folder) {
    return this.#publishing.run('repository-index', async () => {
      this.#recalled = undefined
      // What others have written by now is read here anyway.
      await this.#files.lookForForeignIdentities(folder)
      const { documents, problems } = await this.#readAll(folder)
      const changes: DocumentChanges = new Map()
      for (const [key, { path }] of this.documents.entries())
        if (!documents.has(key) && !problems.isUnread(path)) changes.set(key, undefined)
      for (const [key, document] of documents)
        if (this.documents.withKey(key) !== document) changes.set(key, document)
      const before = this.#cache.isCurrent ? [] : await this.#recall(folder)
      await this.#publish(folder, changes, { isOpening: true })
      this.documents.release({ has: () => true })
      this.fileProblems = problems
      this.#folder = folder
      return before
    })
  }

  /**
   * Remembers the ids that documents have and had. Most openings need none of that, so it waits until
   * somebody does.
   */
  #recall(folder: MemoryFolder) {
    this.#recalled ??= (async () => {
      const identities = await this.#files.readIdentities(folder)
      const work = new LongWork()
      for (const identity of [...this.documents.all(), ...identities]) {
        if (work.isPauseDue) await work.pause()
        this.#identities.remember(identity)
      }
      return identities
    })()
    return this.#recalled
  }

  async #readAll(folder: MemoryFolder) {
    const documents = new Map<string, IndexedDocument>()
    const problems = new FileProblems()
    const found = this.#cache.readAll(
      folder,
      this.#files.knownVersion,
      (file) => this.#read(folder, file),
      (path) => problems.unreadable.add(path),
    )
    for await (const batch of found) {
      for (const document of batch) {
        const { path } = document
        const key = pathKey(path)
        const rival = documents.get(key)
        if (rival) {
          // The one that readers know already stays the document.
          const known =
            this.documents.get(path) ??
            (await this.#recall(folder)).find((one) => pathKey(one.path) === key)
          const stays = rival.path === known?.path || (path !== known?.path && rival.path < path)
          const rivals = problems.nameClashes.get(key) ?? [rival.path]
          problems.nameClashes.set(key, stays ? [...rivals, path] : [path, ...rivals])
          if (stays) continue
        }
        documents.set(key, this.#known(key, document) ?? document)
      }
    }
    return { documents, problems }
  }

  /** Lets the next opening of this workspace read only what has changed. */
  async saveCache() {
    const { memories, sources } = this.lists()
    const documents = [...memories, ...sources]
    await this.#cache.save(this.#folder, this.#files.knownVersion, documents)
  }

  /**
   * Takes in what changed in these files, whoever changed them. Tells also of what was saved since
   * the last refresh: otherwise the window would never show what an AI run has written.
   */
  refresh(changes: MemoryFileChange[], signal?: AbortSignal): Promise<MemoryRefreshResult> {
    return this.#publishing.run('repository-index', async () => {
      const paths = changes.map(({ relativePath }) => relativePath)
      const touched = await this.#refresh([...paths, ...(await this.#unreadPaths())], {
        signal,
        isOutside: true,
      })
      const ids = [...new Set([...this.#saved, ...touched])]
      this.#saved.clear()
      return {
        // Also those that were not changed but share an id with one that was.
        upserted: ids.flatMap((id) => this.documents.withId(id)),
        deletedDocumentIds: ids.filter((id) => !this.documents.withId(id).length),
      }
    })
  }

  /**
   * Takes in a change that was just saved, and with it those that other processes made. The texts that
   * documents were given need not be read again. Changes that wait for their turn are published
   * together, since the files of the index are written anew each time.
   */
  refreshSaved(paths: string[], written: DocumentFile[] = []) {
    if (!this.#unpublished) {
      const texts = new Map<string, DocumentFile | undefined>()
      const published = this.#publishing.run('repository-index', async () => {
        this.#unpublished = undefined
        const all = [...texts.keys(), ...(await this.#pathsChangedElsewhere())]
        const known = [...texts.values()].filter((file) => file !== undefined)
        for (const id of await this.#refresh(all, { written: known })) this.#saved.add(id)
      })
      this.#unpublished = { texts, published }
    }
    const { texts, published } = this.#unpublished
    for (const path of paths) texts.set(path, undefined)
    for (const file of written) texts.set(file.path, file)
    return published
  }

  /** Where another process saw a document that this one has not, or the reverse. */
  async #pathsChangedElsewhere() {
    if (!(await this.#files.lookForForeignIdentities(this.#folder))) return []
    const identities = await this.#files.readIdentities(this.#folder)
    for (const identity of identities) this.#identities.remember(identity)
    const seen = new Set(identities.map(({ path }) => pathKey(path)))
    return [
      ...this.documents.all().filter(({ path }) => !seen.has(pathKey(path))),
      ...identities.filter(({ path, revision }) => this.documents.get(path)?.revision !== revision),
    ].map(({ path }) => path)
  }

  /** Gives the ids of the documents that changed, came or went. */
  async #refresh(
    paths: string[],
    options: { signal?: AbortSignal; written?: DocumentFile[]; isOutside?: boolean },
  ) {
    const { signal, isOutside } = options
    const texts = new Map(options.written?.map((file) => [pathKey(file.path), file]))
    const spellings = new Map<string, Set<string>>()
    for (const path of paths.map(normalizeMemoryPath).filter(isMemoryPath)) {
      const known = spellings.get(pathKey(path))
      if (known) known.add(path)
      else spellings.set(pathKey(path), new Set([path]))
    }
    const changes: DocumentChanges = new Map()
    const before: IndexedDocument[] = []
    // The file itself tells whether it is there: notices of other programs' changes come late and
    // in any order, also those of a file that only got capital letters.
    await inParallel([...spellings], async ([key, paths]) => {
      signal?.throwIfAborted()
      const indexed = this.documents.get(key)
      const written = texts.get(key)
      // Any other path may be a link, and links are no documents.
      const isKnown =
        written &&
        (indexed ? written.path === indexed.path : await this.#folder.isUnlinked(written.path))
      const document = isKnown
        ? this.#read(this.#folder, written)
        : await this.#readAnew(key, [...paths])
      if (document === indexed) return
      changes.set(key, document)
      if (indexed) before.push(indexed)
    })
    signal?.throwIfAborted()
    if (changes.size) await this.#publish(this.#folder, changes, { isOutside })
    else if (isOutside) await this.#writeFiles(this.#folder, changes, { isOutside })
    this.documents.release(spellings)

    return [...before, ...changes.values()].flatMap((document) => document?.id ?? [])
  }

  /** The document with this key as it is now, after some file with one of these paths changed. */
  async #readAnew(key: string, changed: string[]) {
    const { unreadable, nameClashes } = this.fileProblems
    const indexed = this.documents.withKey(key)
    const known = nameClashes.get(key) ?? (indexed ? [indexed.path] : [])
    const found = new Set<string>()
    let document: IndexedDocument | undefined
    for (const path of new Set([...known, ...changed.sort()])) {
      try {
        const file = await this.#folder.readUnlinked(path)
        unreadable.delete(path)
        if (!file) continue
        found.add(file.path)
        document ??= this.#read(this.#folder, file)
      } catch {
        await this.#folder.assertPresent()
        unreadable.add(path)
        if (path !== indexed?.path) continue
        found.add(path)
        document = indexed
      }
    }
    if (found.size > 1) nameClashes.set(key, [...found])
    else nameClashes.delete(key)
    return document
  }

  /** What could not be read so far, for another try. */
  async #unreadPaths() {
    const { unreadable } = this.fileProblems
    const paths: string[] = []
    for (const path of [...unreadable]) {
      if (isMarkdownPath(path)) {
        paths.push(path)
        continue
      }
      unreadable.delete(path)
      paths.push(...(await this.#folder.listDocuments(path, (unread) => unreadable.add(unread))))
      if (unreadable.has(path)) continue
      // Whatever was deleted there meanwhile must go, too.
      const known = this.documents.all().map((document) => document.path)
      paths.push(...known.filter((known) => isPathWithin(path, known)))
    }
    return paths
  }

  /** This document as readers know it already, since they keep what they derived from it. */
  #known(key: string, { path, revision, kind }: IndexedDocument) {
    const known = this.documents.withKey(key)
    const isSame = known?.path === path && known.revision === revision && known.kind === kind
    return isSame ? known : undefined
  }

  /** The document of a text, still without an id when the text names none. */
  #read(folder: MemoryFolder, { path, text, writtenAt }: DocumentFile): IndexedDocument {
    const { collections, folders } = folder.manifest
    const known = this.documents.get(path)
    if (known?.path === path && known.revision === sha256Hex(text)) {
      const kind = memoryKindForPath(path, known.frontmatter, collections, folders)
      if (kind === known.kind) return known
    }
    const { document, parsed } = readMemoryDocument(path, text, folder.manifest, (id = '') => id)
    const updatedAt = laterTime(document.updatedAt, writtenAt)
    return toIndexedDocument({ ...document, updatedAt }, text, parsed.diagnostics)
  }

  /** Lets readers see the changes. */
  async #publish(
    folder: MemoryFolder,
    changes: DocumentChanges,
    { isOutside = false, isOpening = false } = {},
  ) {
    this.#takeBackIds(changes)
    await this.#nameDocuments(folder, changes)
    const canWait = isOpening && (await this.#isWrittenDown(folder, changes))
    await this.#writeFiles(folder, changes, { isOutside, canWait })
    this.words.learn(changes)
    this.links.forgetChanged(changes)
    // Sources come by the hundred while the library reads them, and no memory changes by it.
    const concernsMemory = [...changes].some(([key, document]) => {
      const concerned = document ?? this.documents.withKey(key)
      return concerned && !isSourceNote(concerned)
    })
    this.documents.apply(changes)
    if (!canWait)
      for (const document of changes.values()) if (document) this.#identities.remember(document)
    this.#lists = undefined
    this.revision = randomUUID()
    if (concernsMemory) this.#onMemoryChange()
  }

  /** Whether the files tell of just these documents, so that no id is lost if the computer stops now. */
  async #isWrittenDown(folder: MemoryFolder, documents: DocumentChanges) {
    if (this.#cache.isCurrent) return true
    const written = new Map((await this.#recall(folder)).map((one) => [pathKey(one.path), one]))
    if (written.size !== documents.size) return false
    for (const [key, document] of documents) {
      const known = written.get(key)
      if (!known || known.id !== document?.id || known.revision !== document.revision) return false
    }
    return true
  }

  async #writeFiles(folder: MemoryFolder, changes: DocumentChanges, options: WriteOptions) {
    if (!options.canWait) {
      await this.#recall(folder)
      // What they were is remembered, and nobody asks again where they were.
      this.#recalled = Promise.resolve([])
    }
    try {
      await this.#files.write(folder, changes, options)
    } catch (failure) {
      // The next change writes them anew. To fail would keep the token that undoes this one from the
      // user, for instance on a full disk.
      recordStorageFailure(failure)
    }
  }

  /** A document that was only given its id needs another one once a text names that id. */
  #takeBackIds(changes: DocumentChanges) {
    for (const document of [...changes.values()]) {
      if (!document?.id) continue
      for (const holder of this.documents.withId(document.id)) {
        const key = pathKey(holder.path)
        if (changes.has(key) || holder.frontmatter.id === holder.id) continue
        changes.set(key, { ...holder, id: '' })
      }
    }
  }

  /** Gives an id to the documents whose text names none. */
  async #nameDocuments(folder: MemoryFolder, changes: DocumentChanges) {
    const unnamed = [...changes.values()].filter((document) => document?.id === '')
    if (!unnamed.length) return
    await this.#recall(folder)
    const holders = new Map<string, string>()
    for (const document of changes.values()) if (document) holders.set(document.id, document.path)
    const isTaken = async (id: string) => {
      const others = this.documents.withId(id).map(({ path }) => path)
      const holder = holders.get(id) ?? others.find((path) => !changes.has(pathKey(path)))
      return holder !== undefined && (await folder.exists(holder))
    }
    // A document that stayed where it was keeps its id, whatever else now has the same text.
    const isAtHome = ({ path }: IndexedDocument) => {
      const id = this.#identities.atPath(path)
      // It must not take a neighbour's id when a text elsewhere names its own.
      return id !== undefined && !holders.has(id)
    }
    unnamed.sort((a, b) => Number(isAtHome(b!)) - Number(isAtHome(a!)))
    for (const document of unnamed) {
      const { workspaceId } = folder.manifest
      document!.id = await this.#identities.identify(document!, workspaceId, isTaken)
      holders.set(document!.id, document!.path)
    }
  }
}

/** Other programs say nowhere that they have changed a document, but its file tells. */
function laterTime(updatedAt: string | undefined, writtenAt = Date.now()) {
  // A wrong clock may have written it in times to come.
  const written = Math.min(writtenAt, Date.now())
  return Date.parse(updatedAt ?? '') >= written ? updatedAt : new Date(written).toISOString()
}

const compareTitles = new Intl.Collator().compare
