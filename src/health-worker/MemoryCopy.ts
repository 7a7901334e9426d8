import { createLinkResolver, type LinkResolver } from '../shared/memory/LinkResolver.ts'
import type { MemoryDocument } from '../shared/memory/memoryDocument.ts'
import { hasSameLinkKeys } from '../shared/node/memory/hasSameLinkKeys.ts'

/** The documents as the main process last told of them, and what their links mean. */
export class MemoryCopy {
  #documents = new Map<string, MemoryDocument>()
  /** Kept while it can be: it takes longer to find out what all links mean than to judge them. */
  #resolver: LinkResolver | undefined

  get documents() {
    return [...this.#documents.values()]
  }

  get links(): LinkResolver {
    this.#resolver ??= createLinkResolver(this.documents)
    const resolver = this.#resolver
    // The resolver may be older than a document's latest text.
    const latest = ({ path }: MemoryDocument) => this.#documents.get(path)!
    return {
      resolve(target, linkingDocument) {
        const found = resolver.resolve(target, linkingDocument)
        return found && latest(found)
      },
      candidates: (target) => resolver.candidates(target).map(latest),
    }
  }

  update(changed: MemoryDocument[], removedPaths: string[]) {
    for (const path of removedPaths) {
      this.#documents.delete(path)
      this.#resolver = undefined
    }
    for (const document of changed) {
      const before = this.#documents.get(document.path)
      if (!before || !hasSameLinkKeys(before, document)) this.#resolver = undefined
      this.#documents.set(document.path, document)
    }
  }
}
