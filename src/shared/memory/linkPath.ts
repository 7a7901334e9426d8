import { ProductError } from '../errors/ProductError.ts'

/** The text with which a link names the document at a path. */
export function linkPath(path: string) {
  const text = path.replace(/\.md$/i, '')
  if (!/[#|[\]\r\n]/.test(text)) return text
  const message = 'The memory path cannot be represented as an unambiguous link.'
  throw new ProductError('validation-failed', message, { path })
}
