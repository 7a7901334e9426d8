import { linkPath } from './linkPath.ts'
import type { MemoryDocument } from './memoryDocument.ts'

/** The link with which the system points at a document. */
export function memoryLinkText({ path, title }: Pick<MemoryDocument, 'path' | 'title'>) {
  const target = linkPath(path.replaceAll('\\', '/'))
  const alias = title.replace(/[|[\]\r\n]/g, ' ').trim()
  return alias ? `[[${target}|${alias}]]` : `[[${target}]]`
}
