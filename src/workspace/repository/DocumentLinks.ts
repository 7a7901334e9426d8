import { isDeepStrictEqual } from 'node:util'
import { createLinkResolver, type LinkResolver } from '../../shared/memory/LinkResolver.ts'
import type { DescribedDocument, IndexedDocument } from '../../shared/memory/memoryDocument.ts'
import { LongWork } from '../../shared/node/LongWork.ts'
import { hasSameLinkKeys } from '../../shared/node/memory/hasSameLinkKeys.ts'
import type { DocumentChanges, DocumentTable } from './DocumentTable.ts'
import { pathKey } from './memoryPaths.ts'

/**
 * Knows which documents link to which. To find that out for a large memory takes a while, so it
 * happens when first asked for and is kept as long as the changes of documents allow.
 */
export class DocumentLinks {
  #table: DocumentTable
  #resolver: LinkResolver<IndexedDocument> | undefined
  /** The keys of the documents that link to each document. */
  #backlinks: Promise<Map<string, Set<string>>> | undefined

  constructor(table: DocumentTable) {
    this.#table = table
  }

  resolve(link: string, source: DescribedDocument) {
    this.#resolver ??= createLinkResolver(this.#table.all())
    const found = this.#resolver.resolve(link, source)
    // The resolver may be older than the document's latest text.
    return found && this.#table.get(found.path)
  }

  /** The documents that link to this one. */
  async backlinks({ path }: DescribedDocument) {
    this.#backlinks ??= this.#findBacklinks()
    const keys = (await this.#backlinks).get(pathKey(path)) ?? []
    return Array.from(keys).flatMap((key) => this.#table.get(key) ?? [])
  }

  /** To be told of changes before the table takes them in. */
  forgetChanged(changes: DocumentChanges) {
    for (const [key, after] of changes) {
      const before = this.#table.get(key)
      if (!before || !after || !hasSameLinkKeys(before, after)) {
        this.#resolver = undefined
        this.#backlinks = undefined
        return
      }
      if (!isDeepStrictEqual(before.links, after.links)) this.#backlinks = undefined
    }
  }

  async #findBacklinks() {
    const backlinks = new Map<string, Set<string>>()
    const work = new LongWork()
    for (const [key, source] of this.#table.entries()) {
      if (work.isPauseDue) await work.pause()
      for (const link of source.links) {
        const target = this.resolve(link, source)
        if (!target) continue
        const targetKey = pathKey(target.path)
        const keys = backlinks.get(targetKey)
        if (keys) keys.add(key)
        else backlinks.set(targetKey, new Set([key]))
      }
    }
    return backlinks
  }
}
