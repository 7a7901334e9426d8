import { join } from 'node:path'
import { withText } from '../../memory/indexedDocument.ts'
import type { IndexedDocument, MemoryDocument } from '../../memory/memoryDocument.ts'
import { LongWork } from '../LongWork.ts'
import { readTexts } from '../readTexts.ts'
import { sha256Hex } from '../sha256Hex.ts'

/**
 * The whole documents, in their order and by the batch. One whose file no longer has the text that was
 * indexed comes as it was given: nobody may take another text for its own.
 */
export async function* readUnchanged(
  memoryRoot: string,
  documents: IndexedDocument[],
): AsyncGenerator<(MemoryDocument | IndexedDocument)[]> {
  const work = new LongWork()
  let next = 0
  for await (const texts of readTexts(documents.map(({ path }) => join(memoryRoot, path)))) {
    const batch: (MemoryDocument | IndexedDocument)[] = []
    for (const text of texts) {
      if (work.isPauseDue) await work.pause()
      const document = documents[next++]!
      const isUnchanged = text !== null && sha256Hex(text) === document.revision
      batch.push(isUnchanged ? withText(document, text) : document)
    }
    yield batch
  }
}
