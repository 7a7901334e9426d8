import { randomUUID } from 'node:crypto'
import { setImmediate as letOthersWork } from 'node:timers/promises'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { readMemoryDocument } from '../../shared/identity/readMemoryDocument.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { textList } from '../../shared/memory/classifyMemoryDocument.ts'
import { classifyArtifactRole } from '../../shared/memory/documentRoles.ts'
import { createLinkResolver, type LinkResolver } from '../../shared/memory/LinkResolver.ts'
import type { FrontmatterDiagnostic, MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import type {
  MemoryFileChange,
  MemoryRefreshResult,
} from '../../shared/records/memoryRepository.ts'
import { DocumentIdentities } from './DocumentIdentities.ts'
import { IndexFiles } from './IndexFiles.ts'
import { inParallel } from './inParallel.ts'
import { KeysById } from './KeysById.ts'
import type { MemoryFolder } from './MemoryFolder.ts'
import { isMemoryPath, normalizeMemoryPath, pathKey } from './memoryPaths.ts'
import { type SearchField, searchFields, searchFieldWeights } from './searchFields.ts'
import { WordIndex } from './WordIndex.ts'

/** The documents of memory by their path, whatever its letter case. */
type Documents = Map<string, MemoryDocument>

/**
 * Knows every document of a workspace's memory as it was when last published. Readers wait for
 * nothing: each publish replaces at once all that they see.
 */
export class MemoryIndex {
  /** Another one after every publish, for those who keep what they derived from the documents. */
  revision: string = randomUUID()
  #folder: MemoryFolder
  #files: IndexFiles
  #identities = new DocumentIdentities()
  #documents: Documents = new Map()
  #keysById = new KeysById()
  /** Ids of documents that were merged into others. */
  #keysByMergedId = new KeysById()
  /** Ids of documents that are already written and not yet indexed, with their paths. */
  #reservedIds = new Map<string, string>()
  /** What was wrong with the front matter of the few documents where anything was. */
  #problems = new WeakMap<MemoryDocument, FrontmatterDiagnostic[]>()
  #lists: { memories: MemoryDocument[]; sources: MemoryDocument[] } | undefined
  #links: LinkResolver = createLinkResolver([])
  #words = new WordIndex<SearchField>(searchFieldWeights)
  #publishing = new KeyedSerialQueue()

  constructor(folder: MemoryFolder, deviceKey: string) {
    this.#folder = folder
    this.#files = new IndexFiles(deviceKey)
  }

  /** Every document, sources too. */
  documents() {
    return [...this.#documents.values()]
  }

  get(path: string) {
    return this.#documents.get(pathKey(path))
  }

  /** The documents with this id. */
  withId(id: string) {
    return this.#keysById.get(id).map((key) => this.#documents.get(key)!)
  }

  /** The documents into which the one with this id was merged. */
  withMergedId(id: string) {
    return this.#keysByMergedId.get(id).map((key) => this.#documents.get(key)!)
  }

  /** Memory proper and the notes about sources, each sorted by title. */
  lists() {
    if (!this.#lists) {
      const byTitle = this.documents().sort((a, b) => compareTexts(a.title, b.title))
      const isSource = ({ path, frontmatter }: MemoryDocument) =>
        classifyArtifactRole(path, frontmatter) === 'source'
      const sources = new Set(byTitle.filter(isSource))
      const memories = byTitle.filter((document) => !sources.has(document))
      this.#lists = { memories, sources: [...sources] }
    }
    return this.#lists
  }

  resolveLink(link: string, source: MemoryDocument) {
    return this.#links.resolve(link, source)
  }

  /** The documents that have words of the text, best first. */
  search(text: string) {
    return this.#words.search(text).flatMap(({ id, score, fields }) => {
      const document = this.#documents.get(id)
      return document ? [{ document, score, fields }] : []
    })
  }

  /** What is wrong with the front matter of a document that this index has read. */
  diagnostics(document: MemoryDocument) {
    return this.#problems.get(document) ?? []
  }

  /** Whether the front matter can be written anew without losing what the user wrote there. */
  isRewritable(document: MemoryDocument) {
    return !this.#problems.has(document)
  }

  isReserved(id: string) {
    return this.#keysById.has(id) || this.#keysByMergedId.has(id) || this.#reservedIds.has(id)
  }

  /** Counts the ids of a new document as taken until the index holds it. */
  reserve(ids: string[], path: string) {
    for (const id of ids) this.#reservedIds.set(id, pathKey(path))
  }

  /** The document that this text makes at this path, whether it is indexed yet or not. */
  async parse(path: string, text: string) {
    const document = this.#read(this.#folder, await this.#folder.pathOnDisk(path), text)
    if (!document.id)
      await this.#nameDocuments(this.#folder, new Map(this.#documents).set(pathKey(path), document))
    return document
  }

  /** Reads every document anew; with another folder when its manifest has changed. */
  build(folder = this.#folder) {
    return this.#publishing.run('repository-index', async () => {
      for (const identity of await this.#files.readIdentities(folder))
        this.#identities.remember(identity)
      const paths = await folder.listPaths()
      const documents: Documents = new Map()
      const read = await inParallel(paths, async (path) => {
        const text = await folder.readListed(path)
        return text === undefined ? undefined : this.#read(folder, path, text)
      })
      for (const document of read) {
        if (!document) continue
        const key = pathKey(document.path)
        const other = documents.get(key)
        if (other) {
          const message = 'Memory paths collide after portable path normalization'
          throw new ProductError('conflict', message, { paths: [other.path, document.path] })
        }
        documents.set(key, document)
      }
      await this.#publish(folder, documents)
      this.#folder = folder
    })
  }

  /** Takes in what changed in these files, whoever changed them. */
  refresh(changes: MemoryFileChange[], signal?: AbortSignal): Promise<MemoryRefreshResult> {
    return this.#publishing.run('repository-index', () => this.#refresh(changes, signal))
  }

  /** Takes in a change that was just saved, and with it those that other processes made. */
  refreshSaved(paths: string[]) {
    return this.#publishing.run('repository-index', async () => {
      const foreign = await this.#files.readForeignIdentities(this.#folder)
      const changes = [...paths, ...(foreign ? this.#differences(foreign) : [])]
      for (const identity of foreign ?? []) this.#identities.remember(identity)
      await this.#refresh(changes.map((relativePath) => ({ type: 'changed', relativePath })))
    })
  }

  /** The paths where another process saw a document that this one has not, or the reverse. */
  #differences(foreign: { path: string; revision: string }[]) {
    const revisions = new Map(foreign.map(({ path, revision }) => [pathKey(path), revision]))
    const known = this.documents().filter(({ path }) => !revisions.has(pathKey(path)))
    const changed = foreign.filter(({ path, revision }) => this.get(path)?.revision !== revision)
    return [...known, ...changed].map(({ path }) => path)
  }

  async #refresh(changes: MemoryFileChange[], signal?: AbortSignal) {
    const spellings = new Map<string, Set<string>>()
    for (const { relativePath } of changes) {
      const path = normalizeMemoryPath(relativePath)
      if (!isMemoryPath(path)) continue
      const key = pathKey(path)
      spellings.set(key, (spellings.get(key) ?? new Set()).add(path))
    }
    const documents = new Map(this.#documents)
    const touched = [...spellings.keys()]
    // The file itself tells whether it is there: notices of other programs' changes come late and
    // in any order, also those of a file that only got capital letters.
    await inParallel([...spellings], async ([key, paths]) => {
      signal?.throwIfAborted()
      const indexedPath = documents.get(key)?.path
      const document = await this.#readFirst([...paths, ...(indexedPath ? [indexedPath] : [])])
      if (document) documents.set(key, document)
      else documents.delete(key)
    })
    const changed = touched.filter((key) => documents.get(key) !== this.#documents.get(key))
    signal?.throwIfAborted()
    if (!changed.length) {
      this.#releaseIds(touched)
      return { upserted: [], deletedDocumentIds: [] }
    }
    const before = changed.flatMap((key) => this.#documents.get(key) ?? [])
    await this.#publish(this.#folder, documents)
    this.#releaseIds(touched)
    const upserted = new Map(
      changed.flatMap((key) => documents.get(key) ?? []).map((document) => [document.id, document]),
    )
    const gone = new Set(before.map(({ id }) => id).filter((id) => !this.#keysById.has(id)))
    return { upserted: [...upserted.values()], deletedDocumentIds: [...gone] }
  }

  async #readFirst(paths: string[]) {
    for (const path of paths) {
      const text = await this.#folder.readText(path)
      if (text !== undefined)
        return this.#read(this.#folder, await this.#folder.pathOnDisk(path), text)
    }
    return undefined
  }

  /** The document of a text, without an id when the text names none; the same one if it is known. */
  #read(folder: MemoryFolder, path: string, text: string) {
    const { document, parsed } = readMemoryDocument(path, text, folder.manifest, copyOf)
    const known = this.get(path)
    const isKnown =
      known?.revision === document.revision && known.path === path && known.kind === document.kind
    if (isKnown) return known
    if (!parsed.complete) this.#problems.set(document, parsed.diagnostics)
    return document
  }

  /** Replaces everything that readers see. A failure before the end leaves all as it was. */
  async #publish(folder: MemoryFolder, documents: Documents) {
    await this.#nameDocuments(folder, documents)
    await this.#files.write(folder, documents.values())
    await this.#indexWords(documents)
    for (const [key, document] of this.#documents) {
      if (documents.get(key) === document) continue
      this.#keysById.delete(document.id, key)
      for (const id of mergedIds(document)) this.#keysByMergedId.delete(id, key)
    }
    for (const [key, document] of documents) {
      if (this.#documents.get(key) === document) continue
      this.#keysById.add(document.id, key)
      for (const id of mergedIds(document)) this.#keysByMergedId.add(id, key)
      this.#identities.remember(document)
    }
    this.#documents = documents
    this.#links = createLinkResolver(documents.values())
    this.#lists = undefined
    this.revision = randomUUID()
  }

  /** Gives an id to the documents whose text names none. */
  async #nameDocuments(folder: MemoryFolder, documents: Documents) {
    const unnamed = [...documents.values()].filter(({ id }) => !id)
    if (!unnamed.length) return
    const holders = new Map([...documents.values()].map(({ id, path }) => [id, path]))
    const isTaken = async (id: string) => {
      const holder = holders.get(id)
      return holder !== undefined && (await folder.exists(holder))
    }
    // A document that stayed where it was keeps its id, whatever else now has the same text.
    const isAtHome = (document: MemoryDocument) =>
      this.#identities.atPath(document.path) !== undefined
    unnamed.sort((a, b) => Number(isAtHome(b)) - Number(isAtHome(a)))
    for (const document of unnamed) {
      document.id = await this.#identities.identify(document, folder.manifest.workspaceId, isTaken)
      holders.set(document.id, document.path)
    }
  }

  async #indexWords(documents: Documents) {
    let pausedAt = performance.now()
    const keys = new Set([...this.#documents.keys(), ...documents.keys()])
    for (const key of keys) {
      const before = this.#documents.get(key)
      const after = documents.get(key)
      if (before?.revision === after?.revision && before?.path === after?.path) continue
      if (before) this.#words.remove(key, searchFields(before))
      if (after) this.#words.add(key, searchFields(after))
      // The words of a whole memory take seconds. The application must answer meanwhile.
      if (performance.now() - pausedAt < 15) continue
      await letOthersWork()
      pausedAt = performance.now()
    }
  }

  #releaseIds(keys: string[]) {
    if (!this.#reservedIds.size) return
    const released = new Set(keys)
    for (const [id, key] of this.#reservedIds) if (released.has(key)) this.#reservedIds.delete(id)
  }
}

const compareTexts = new Intl.Collator().compare

/** A part of a text keeps the whole text in memory, a copy doesn't: ids outlive their texts. */
function copyOf(id = '') {
  return Buffer.from(id).toString()
}

function mergedIds({ frontmatter }: MemoryDocument) {
  return Array.isArray(frontmatter.consolidatedIds)
    ? textList(frontmatter.consolidatedIds).filter(Boolean)
    : []
}
