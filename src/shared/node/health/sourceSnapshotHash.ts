import type { MemoryDocument } from '../../memory/memoryDocument.ts'
import { sha256Hex } from '../sha256Hex.ts'

/** Identity of all documents of a memory, sources included, as they are now. */
export function sourceSnapshotHash(documents: Pick<MemoryDocument, 'path' | 'revision'>[]) {
  const lines = documents.map(({ path, revision }) => `${path}\0${revision}`)
  return sha256Hex(lines.sort().join('\n'))
}
