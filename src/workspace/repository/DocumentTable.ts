import { textList } from '../../shared/memory/classifyMemoryDocument.ts'
import type { IndexedDocument } from '../../shared/memory/memoryDocument.ts'
import { pathKey } from './memoryPaths.ts'

/** Documents by the keys of their paths; nothing stands for a document that is gone. */
export type DocumentChanges = Map<string, IndexedDocument | undefined>

/** Finds documents by path and by id. */
export class DocumentTable {
  #documents = new Map<string, IndexedDocument>()
  #keysById = new Map<string, string[]>()
  /** By the ids of documents that were merged into others. */
  #keysByMergedId = new Map<string, string[]>()
  /** Ids of documents that are written already and not in the table yet, with their keys. */
  #reservedIds = new Map<string, string>()
  /** The paths of these documents by their keys. */
  #reservedPaths = new Map<string, string>()

  entries() {
    return this.#documents.entries()
  }

  all() {
    return [...this.#documents.values()]
  }

  get(path: string) {
    return this.withKey(pathKey(path))
  }

  withKey(key: string) {
    return this.#documents.get(key)
  }

  /** The documents with this id: several when a file was copied. */
  withId(id: string) {
    return this.#find(this.#keysById, id)
  }

  withMergedId(id: string) {
    return this.#find(this.#keysByMergedId, id)
  }

  isReserved(id: string) {
    return this.#keysById.has(id) || this.#keysByMergedId.has(id) || this.#reservedIds.has(id)
  }

  reserve(ids: string[], path: string) {
    for (const id of ids) this.#reservedIds.set(id, pathKey(path))
    this.#reservedPaths.set(pathKey(path), path)
  }

  /** The path of the document that has this one in some letter case, be it in the table yet or not. */
  takenPath(path: string) {
    return this.get(path)?.path ?? this.#reservedPaths.get(pathKey(path))
  }

  /** Ends the reservations for paths whose documents are now in the table, or gone again. */
  release(keys: { has(key: string): boolean }) {
    for (const [id, key] of this.#reservedIds) if (keys.has(key)) this.#reservedIds.delete(id)
    for (const key of this.#reservedPaths.keys()) if (keys.has(key)) this.#reservedPaths.delete(key)
  }

  apply(changes: DocumentChanges) {
    for (const [key, document] of changes) {
      const before = this.#documents.get(key)
      if (before) {
        removeKey(this.#keysById, before.id, key)
        for (const id of mergedIds(before)) removeKey(this.#keysByMergedId, id, key)
      }
      if (document) {
        this.#documents.set(key, document)
        addKey(this.#keysById, document.id, key)
        for (const id of mergedIds(document)) addKey(this.#keysByMergedId, id, key)
      } else this.#documents.delete(key)
    }
  }

  #find(keysById: Map<string, string[]>, id: string) {
    return (keysById.get(id) ?? []).map((key) => this.#documents.get(key)!)
  }
}

function addKey(keysById: Map<string, string[]>, id: string, key: string) {
  const keys = keysById.get(id)
  if (!keys) keysById.set(id, [key])
  else if (!keys.includes(key)) keys.push(key)
}

function removeKey(keysById: Map<string, string[]>, id: string, key: string) {
  const others = keysById.get(id)?.filter((other) => other !== key)
  if (others?.length) keysById.set(id, others)
  else keysById.delete(id)
}

function mergedIds({ frontmatter }: IndexedDocument) {
  return Array.isArray(frontmatter.consolidatedIds)
    ? textList(frontmatter.consolidatedIds).filter(Boolean)
    : []
}
