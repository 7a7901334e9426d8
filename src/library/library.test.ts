/*
 * Runs one text file through the real intake, queue, catalog and text processor in a workspace
 * made for the test. The intake stores the item and hands its id to the queue, which works in the
 * background. The test therefore waits for a status before it searches and reads the catalog.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { openMemory } from '../../test/support/openMemory.ts'
import { sha256Hex } from '../shared/node/sha256Hex.ts'
import { libraryQuerySchema } from '../shared/records/library.ts'
import { LibraryCatalog } from './catalog/LibraryCatalog.ts'
import { LibrarySourceNotes } from './catalog/LibrarySourceNotes.ts'
import { LocalTextExtractor } from './extraction/LocalTextExtractor.ts'
import { LibraryIntake } from './LibraryIntake.ts'
import { LibraryEvidencePromoter } from './processing/LibraryEvidencePromoter.ts'
import { LibraryProcessingQueue } from './processing/LibraryProcessingQueue.ts'
import { LibraryProcessorRegistry } from './processing/LibraryProcessorRegistry.ts'
import { textProcessor } from './processing/localProcessors.ts'

test('a new document is catalogued, read, found and noted', async () => {
  const { memory, root } = await openMemory()
  const { manifest } = memory
  const catalog = new LibraryCatalog(root, manifest)
  onTestFinished(() => catalog.close())
  const notes = new LibrarySourceNotes(memory, manifest.sourceMemoryFolder)
  const registry = new LibraryProcessorRegistry({
    documentText: [
      textProcessor(
        new LocalTextExtractor({
          // Fails on use, so the text found below can't have come from this reader.
          readText: async () => {
            throw new Error('no')
          },
        }),
      ),
    ],
    visual: [],
    transcription: [],
    semantic: [],
  })
  const promoter = new LibraryEvidencePromoter({ catalog, memory, manifest })
  const queue = new LibraryProcessingQueue({
    folder: join(root, 'Library'),
    catalog,
    notes,
    registry,
    promoter,
  })
  // Vitest runs these hooks in reverse order, so the queue stops before the catalog that it writes
  // to is closed.
  onTestFinished(() => queue.stop())
  const intake = new LibraryIntake({
    workspaceId: manifest.workspaceId,
    catalog,
    notes,
    enqueue: (id) => queue.enqueue(id),
  })
  const path = 'Contracts/What now?.txt'
  const text = 'Research & budget\n会議資料の件'
  await mkdir(dirname(join(root, 'Library', path)), { recursive: true })
  await writeFile(join(root, 'Library', path), text)
  const [item] = await intake.add([
    { relativePath: path, size: text.length, contentHash: sha256Hex(text) },
  ])
  // With no visual, transcription or semantic processor registered, this is the status that the
  // item settles in.
  await expect.poll(() => catalog.get(item!.itemId)?.analysisStatus).toBe('awaiting-capability')
  const find = (text: string) => catalog.query(libraryQuerySchema.parse({ text })).total
  // Covers other letter case, pieces of Japanese text that has no spaces, and a file name with a
  // question mark. OR has to be taken as a plain word, which occurs nowhere here, and not as a
  // search operator.
  expect(['research & budget', '資料', '会議資料の', 'what NOW?', 'OR'].map(find)).toEqual([
    1, 1, 1, 1, 0,
  ])
  const { totalSegments, citations } = await catalog.read(item!.itemId, 0, 10)
  expect({ totalSegments, citations }).toMatchObject({
    totalSegments: 1,
    citations: [{ quote: text, locator: { kind: 'line-range', start: 1, end: 2 } }],
  })
})
