import { isDeepStrictEqual } from 'node:util'
import { documentLinkKeys } from '../../memory/LinkResolver.ts'
import type { DescribedDocument } from '../../memory/memoryDocument.ts'

/** Whether the same links mean a document after a change as before. */
export function hasSameLinkKeys(before: DescribedDocument, after: DescribedDocument) {
  const keysOf = (document: DescribedDocument) => ({
    ...documentLinkKeys(document),
    document: null,
  })
  return isDeepStrictEqual(keysOf(before), keysOf(after))
}
