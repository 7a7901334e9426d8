/*
 * Turns a library document into segments that each know their place. PDFs and office formats go to
 * the reader that was passed in, while plain text and code are read here and grouped by lines.
 * Both ways end in `makeExtractedContent`, which gives out the ids and cuts long segments.
 * Whatever fits neither way is refused as unsupported.
 */
import { stat } from 'node:fs/promises'
import { extname } from 'node:path'
import { decodeText, isBinary, textEncodingOf } from '../../shared/documents/decodeText.ts'
import { type DocumentFormat, officeFormatOf } from '../../shared/documents/officeFormats.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { readStart } from '../../shared/node/storage/readStart.ts'
import type { ContentSegment, LibraryItem } from '../../shared/records/library.ts'
import type { DocumentReader } from './DocumentReader.ts'
import { makeExtractedContent } from './makeExtractedContent.ts'

interface LibraryDocument {
  item: Pick<LibraryItem, 'itemId' | 'revision' | 'mediaType' | 'contentKind'>
  path: string
  /** Nobody has asked for it just now. */
  unattended: boolean
}

const maximumCharacters = 4_000_000
const maximumTextBytes = 64 * 1024 ** 2
const linesInSegment = 80

/**
 * Lower case and with the dot, to match the extension as `extract` prepares it.
 */
const textExtensions = new Set(
  `.md .mdx .txt .csv .tsv .json .jsonl .yaml .yml .xml .html .htm .css .js .jsx .ts .tsx .py .rb .go .rs .java .kt .swift .c .cc .cpp .h .hpp .sql .sh .ps1 .bat .log .ini .toml`.split(
    ' ',
  ),
)

/** Turns a document of the library into text that knows its place, without any AI. */
export class LocalTextExtractor {
  #reader: Pick<DocumentReader, 'readText'>

  constructor(reader: Pick<DocumentReader, 'readText'>) {
    this.#reader = reader
  }

  async extract({ item, path, unattended }: LibraryDocument) {
    const extension = extname(path).toLowerCase()
    // Either sign is enough, so a PDF under another name is still read as one. It also takes
    // precedence over an office extension.
    const isPdf = extension === '.pdf' || item.mediaType === 'application/pdf'
    const format: DocumentFormat | undefined = isPdf ? 'pdf' : officeFormatOf(path)
    if (format) {
      const request = { path, format, maximumCharacters, unattended }
      const { pieces, truncated } = await this.#reader.readText(request)
      const method = isPdf ? 'local-pdfjs' : `local-openxml:${format}`
      return makeExtractedContent(item, { method, segments: pieces, truncated })
    }
    // The content kind lets in text files whose extension is missing or not listed.
    if (textExtensions.has(extension) || ['text', 'code'].includes(item.contentKind)) {
      return makeExtractedContent(item, await readLines(path))
    }
    const message = `No deterministic extractor supports ${item.mediaType}.`
    throw new ProductError('unsupported', message)
  }
}

async function readLines(path: string) {
  // Checked before anything is read. Exactly 67,108,864 bytes still pass.
  const { size } = await stat(path)
  if (size > maximumTextBytes) {
    const message = 'Text extraction is bounded to 64 MB per revision.'
    throw new ProductError('validation-failed', message)
  }
  // No character takes more bytes, so the rest would be cut off anyway.
  const bytes = await readStart(path, maximumCharacters * 4)
  if (isBinary(bytes)) {
    const message = 'The file appears to be binary despite its text-like name.'
    throw new ProductError('unsupported', message)
  }
  // Breaks are unified before the text is cut and split, so a CRLF counts as one character and
  // never makes an extra line.
  const text = decodeText(bytes).replace(/\r\n?/g, '\n')
  const lines = text.slice(0, maximumCharacters).split('\n')
  const segments: Omit<ContentSegment, 'segmentId'>[] = []
  // 100 lines give the ranges 1 to 80 and 81 to 100, counted from one with both ends included.
  for (let first = 0; first < lines.length; first += linesInSegment) {
    const group = lines.slice(first, first + linesInSegment)
    const locator = { kind: 'line-range' as const, start: first + 1, end: first + group.length }
    // Trimming may remove blank lines at the edges, but the range still covers the whole group. A
    // group of blank lines gives no segment, and later numbers are unaffected.
    const words = group.join('\n').trim()
    if (words !== '') segments.push({ text: words, locator })
  }
  // Something can be lost in two places: characters beyond the limit, or bytes that were never
  // read. A file of 17,000,000 bytes is marked even if its decoded start is short, since at most
  // 16,000,000 are asked for.
  const truncated = text.length > maximumCharacters || size > bytes.length
  return { method: `local-text:${textEncodingOf(bytes)}`, segments, truncated }
}
