/*
 * Checks that the index entry of a document is plain JSON data, and that the file's text turns it
 * back into the document.
 */
import { expect, test } from 'vitest'
import { memoryDocument } from '../../../test/support/memoryDocument.ts'
import { toIndexedDocument, withText } from './indexedDocument.ts'

// The second text starts with a byte order mark, which `bodyOffset` must count too.
test.each(['Body', '\ufeff---\ntitle: A\nupdatedAt: 2030-05-01T09:00:00Z\n---\n\n## Decision\n'])(
  'an indexed document gives its whole one back with the text, also after a trip through JSON',
  (text) => {
    const document = memoryDocument('Projects/A.md', text)
    const indexed = toIndexedDocument(document, text, [])
    expect(JSON.parse(JSON.stringify(indexed))).toEqual(indexed)
    expect(JSON.stringify(indexed)).not.toContain('markdown')
    expect(withText(indexed, text)).toEqual(document)
  },
)
