/*
 * Checks the extractor on real files, with the worker's reading function called directly instead
 * of through a process. The helper validates each result against the schema, then leaves out the
 * ids and the date, which differ from run to run.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeJapanesePdf, makePdf } from '../../../test/documents/makePdf.ts'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { readDocumentText } from '../../document-worker/readDocumentText.ts'
import { extractedContentSchema } from '../../shared/records/library.ts'
import { LocalTextExtractor } from './LocalTextExtractor.ts'

async function extract(name: string, content: string | Buffer, contentKind = 'other') {
  const path = join(await makeTestFolder(), name)
  await writeFile(path, content)
  const extractor = new LocalTextExtractor({ readText: readDocumentText })
  const revision = 'a'.repeat(64)
  // Holds just the fields that the extractor uses. The media type belongs to no known format, so
  // the file's name and content kind decide.
  const item = { itemId: 'item', revision, mediaType: 'application/x-own', contentKind } as never
  const extracted = await extractor.extract({ item, path, unattended: true })
  const { method, segments, truncated } = extractedContentSchema.parse(extracted)
  return { method, truncated, segments: segments.map(({ text, locator }) => [text, locator]) }
}

test('each text knows where in the document it lies', async () => {
  const lines = 'x\r\n'.repeat(200)
  const { method, segments } = await extract('a.TXT', lines)
  expect(method).toBe('local-text:utf-8')
  expect(segments.map(([, locator]) => locator)).toEqual([
    { kind: 'line-range', start: 1, end: 80 },
    { kind: 'line-range', start: 81, end: 160 },
    { kind: 'line-range', start: 161, end: 201 },
  ])
  // Without an extension, only the content kind "text" lets this file in. The byte order mark
  // tells the encoding and isn't part of the text.
  expect(await extract('list', Buffer.from('\ufeffÄ', 'utf16le'), 'text')).toEqual({
    method: 'local-text:utf-16le',
    truncated: false,
    segments: [['Ä', { kind: 'line-range', start: 1, end: 1 }]],
  })
  // The empty page gives no segment, yet the third keeps its number.
  expect(await extract('a.pdf', makePdf(['One', '', 'Three']))).toEqual({
    method: 'local-pdfjs',
    truncated: false,
    segments: [
      ['One', { kind: 'page', page: 1 }],
      ['Three', { kind: 'page', page: 3 }],
    ],
  })
  expect(await extract('tokyo.pdf', makeJapanesePdf())).toMatchObject({
    segments: [['東京', { kind: 'page', page: 1 }]],
  })
  // A mail has no pages or lines to cite, so its place is the whole document.
  expect(await extract('a.eml', 'Subject: Lunch')).toMatchObject({
    method: 'local-openxml:email',
    segments: [['Subject: Lunch', { kind: 'whole-document' }]],
  })
})

test('what is no text is refused, what is too long is cut', async () => {
  // Neither the extension nor the kind "other" is accepted as text.
  await expect(extract('a.bin', 'x')).rejects.toThrow(
    'No deterministic extractor supports application/x-own.',
  )
  await expect(extract('a.txt', 'x\0')).rejects.toThrow('binary despite its text-like name')
  // One character above the limit: the first 4,000,000 are kept, as 500 segments of 8000.
  expect(await extract('a.txt', 'x'.repeat(4_000_001))).toMatchObject({ truncated: true })
})
