import { isUtf8 } from 'node:buffer'
import { readFile } from 'node:fs/promises'
import { ProductError } from '../shared/errors/ProductError.ts'

/**
 * The text of a document that may be written back. Bytes of another encoding would come back as
 * replacement characters and destroy the user's words.
 */
export async function readTextFile(path: string) {
  const bytes = await readFile(path)
  if (isUtf8(bytes)) return bytes.toString('utf8')
  const message = 'This file is not stored as UTF-8 text. Save it as UTF-8 and try again.'
  throw new ProductError('validation-failed', message, { path })
}
