/*
 * Gives the text of an office document as a single string, without the places of its pieces. The
 * path decides the format, and an unknown one is refused before the reader is asked.
 */
import { basename } from 'node:path'
import { officeFormatOf } from '../../shared/documents/officeFormats.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { DocumentReader } from './DocumentReader.ts'

/** The text of Office documents, rich text and e-mails. */
export class OfficeTextExtractor {
  #reader: Pick<DocumentReader, 'readText'>

  constructor(reader: Pick<DocumentReader, 'readText'>) {
    this.#reader = reader
  }

  async extract(path: string, maximumCharacters: number) {
    const format = officeFormatOf(path)
    if (!format) {
      const message = `${basename(path)} is not a supported office document.`
      throw new ProductError('unsupported', message)
    }
    // Without `unattended`, the reader tries even a document that has ended its process twice.
    const request = { path, format, maximumCharacters }
    const { pieces, truncated } = await this.#reader.readText(request)
    // Each piece brings what goes before it in `lead`; whitespace from the first is trimmed below.
    const text = pieces.map((piece) => piece.lead + piece.text).join('')
    return { format, text: text.trimStart(), truncated }
  }
}
