/*
 * Turns a document file into pieces of text that carry their place, and cuts them to a number of
 * characters. The format picks the reader, and cutPieces alone decides whether the result counts
 * as truncated, so a reader that stops early must still hand over more than the limit.
 */
import { readFile, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { type DocumentPiece, maximumPieces } from '../shared/documents/documentProtocol.ts'
import { assertOfficeSize, type DocumentFormat } from '../shared/documents/officeFormats.ts'
import { cutText } from '../shared/memory/cutText.ts'
import { readEmail } from './office/readEmail.ts'
import { readPresentation } from './office/readPresentation.ts'
import { readRichText } from './office/readRichText.ts'
import { readWordDocument } from './office/readWordDocument.ts'
import { readWorkbook } from './office/readWorkbook.ts'
import { readPdfText } from './pdf/readPdfText.ts'

interface Request {
  path: string
  format: DocumentFormat
  maximumCharacters: number
}

/** One that can stop early need not read what would be cut off. */
type Reader = (file: Buffer, maximumCharacters: number) => Promise<DocumentPiece[]>

const readers: Record<DocumentFormat, Reader> = {
  word: readWordDocument,
  presentation: readPresentation,
  spreadsheet: readWorkbook,
  'rich-text': readRichText,
  email: readEmail,
  pdf: readPdfText,
}

export async function readDocumentText({ path, format, maximumCharacters }: Request) {
  // Judged by the size on disk, before the file is loaded into memory.
  if (format !== 'pdf') assertOfficeSize(basename(path), (await stat(path)).size)
  const pieces = await readers[format](await readFile(path), maximumCharacters)
  return cutPieces(pieces, maximumCharacters)
}

function cutPieces(pieces: DocumentPiece[], maximumCharacters: number) {
  const kept: DocumentPiece[] = []
  let room = maximumCharacters
  for (const piece of pieces) {
    const text = piece.text.replace(/\n{3,}/g, '\n\n')
    room -= piece.lead.length
    if (room <= 0 || kept.length === maximumPieces) return { pieces: kept, truncated: true }
    kept.push({ ...piece, text: cutText(text, room) })
    // The full length is taken off, not the cut one: with a limit of 5, eight characters leave -3
    // and mark the cut. With a limit of 8 they leave 0, and only a further piece would mark it.
    room -= text.length
    if (room < 0) return { pieces: kept, truncated: true }
  }
  return { pieces: kept, truncated: false }
}
