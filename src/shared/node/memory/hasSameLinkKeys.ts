import { isDeepStrictEqual } from 'node:util'
import { documentLinkKeys } from '../../memory/LinkResolver.ts'
import type { MemoryDocument } from '../../memory/memoryDocument.ts'

/** Whether the same links mean a document after a change as before. */
export function hasSameLinkKeys(before: MemoryDocument, after: MemoryDocument) {
  const keysOf = (document: MemoryDocument) => ({ ...documentLinkKeys(document), document: null })
  return isDeepStrictEqual(keysOf(before), keysOf(after))
}
