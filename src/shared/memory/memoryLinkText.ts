import { ProductError } from '../errors/ProductError.ts'
import type { MemoryDocument } from './memoryDocument.ts'

/** The link with which the system points at a document. */
export function memoryLinkText({ path, title }: Pick<MemoryDocument, 'path' | 'title'>) {
  const target = path.replaceAll('\\', '/').replace(/\.md$/i, '')
  if (/[#|[\]\r\n]/.test(target)) {
    const message = 'The memory path cannot be represented as an unambiguous link.'
    throw new ProductError('validation-failed', message, { path })
  }
  const alias = title.replace(/[|[\]\r\n]/g, ' ').trim()
  return alias ? `[[${target}|${alias}]]` : `[[${target}]]`
}
