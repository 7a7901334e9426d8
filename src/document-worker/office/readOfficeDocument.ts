/*
 * Reads an office file with the reader for its format and cuts the resulting pieces to the number
 * of characters asked for. The answer also tells whether anything was left out.
 */
import { readFile, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import type { DocumentPiece } from '../../shared/documents/documentProtocol.ts'
import type { OfficeFormat } from '../../shared/documents/officeFormats.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { readEmail } from './readEmail.ts'
import { readPresentation } from './readPresentation.ts'
import { readRichText } from './readRichText.ts'
import { readWordDocument } from './readWordDocument.ts'
import { readWorkbook } from './readWorkbook.ts'

interface Request {
  path: string
  format: OfficeFormat
  maximumCharacters: number
}

const maximumBytes = 25_000_000
/** A workbook has a piece for each cell. */
const maximumPieces = 100_000

type Reader = (file: Buffer) => Promise<DocumentPiece[]>

const readers: Record<OfficeFormat, Reader> = {
  word: readWordDocument,
  presentation: readPresentation,
  spreadsheet: readWorkbook,
  'rich-text': readRichText,
  email: readEmail,
}

export async function readOfficeDocument({ path, format, maximumCharacters }: Request) {
  // Asked before reading, so that a file over the limit is not loaded into memory.
  if ((await stat(path)).size > maximumBytes) {
    const message = `${basename(path)} is larger than the 25 MB office-document limit.`
    throw new ProductError('validation-failed', message)
  }
  return cutPieces(await readers[format](await readFile(path)), maximumCharacters)
}

/**
 * Leads and texts share the room. With 10 characters, a lead of 4 leaves 6; a text of 8 is cut to
 * 6, the room falls to -2, and the result is truncated.
 */
function cutPieces(pieces: DocumentPiece[], maximumCharacters: number) {
  const kept: DocumentPiece[] = []
  let room = maximumCharacters
  for (const piece of pieces) {
    const text = piece.text.replace(/\n{3,}/g, '\n\n')
    room -= piece.lead.length
    // A piece whose lead uses up the room is dropped whole. Reaching a limit exactly counts as
    // truncated only when another piece follows.
    if (room <= 0 || kept.length === maximumPieces) return { pieces: kept, truncated: true }
    kept.push({ ...piece, text: cutText(text, room) })
    // Takes off the uncut length, so that a negative room tells that this text was shortened.
    room -= text.length
    if (room < 0) return { pieces: kept, truncated: true }
  }
  return { pieces: kept, truncated: false }
}
