/*
 * Checks how many documents a search finds when their words come from the texts, from the words
 * file or partly from both. The helper keeps one table and its texts, and every `start` puts a new
 * `DocumentWords` on them, as a restart would. It also records which documents are read whole,
 * which shows what the file could not supply. The last test leaves documents out and lets two
 * writes to one `WordsFile` overlap.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { indexedDocument, memoryDocument } from '../../../test/support/memoryDocument.ts'
import { DocumentTable } from './DocumentTable.ts'
import { DocumentWords } from './DocumentWords.ts'
import { WordIndex } from './WordIndex.ts'
import { WordsFile } from './WordsFile.ts'

/** Documents named by numbers, and their words as each start of the application finds them. */
function makeDocuments() {
  const table = new DocumentTable()
  const texts = new Map<string, string>()
  const read: string[] = []
  const start = (file?: WordsFile) => {
    const words = new DocumentWords(
      table,
      async function* (documents) {
        read.push(...documents.map(({ path }) => path))
        yield documents.map(({ path }) => memoryDocument(path, texts.get(path)))
      },
      file,
    )
    // On a later start the table is already filled, so all its documents are announced again,
    // though most may be in the file.
    words.learn(new Map(table.entries()))
    const count = async (text: string) => [...(await words.search(text))].length
    return { words, count }
  }
  // Without a text, the documents are deleted.
  const change = (words: DocumentWords, numbers: number[], text?: string) => {
    const documents = numbers.map((number) => {
      const path = `${number}.md`
      texts.set(path, text ?? '')
      return [path, text === undefined ? undefined : indexedDocument(path, text)] as const
    })
    // Nothing is awaited between these two calls, so an index that is made later compares its
    // revisions with a table that has the change.
    words.learn(new Map(documents))
    table.apply(new Map(documents))
  }
  // Empties the record, so each call gives only the reads since the one before.
  return { start, change, takeRead: () => read.splice(0).sort() }
}

/**
 * Well above the 50 changes beyond which learning starts without a search and the file is written.
 */
const numbers = Array.from({ length: 500 }, (_, number) => number)

test('searches wait for the words of many documents, and for what changes while these are learned', async () => {
  const { start, change } = makeDocuments()
  const { words, count } = start()
  change(words, numbers, `common before ${numbers.map((number) => `x${number}`).join(' ')}`)
  change(words, [0, 499], 'common after')
  change(words, [1, 498])
  change(words, [1], 'common again')
  const counts = ['common', 'before', 'after', 'again'].map(count)
  // Documents 1 and 498 go and 1 comes back: 499 are common. Without 0, 1, 498 and 499, 496 keep
  // the first text.
  expect(await Promise.all(counts)).toEqual([499, 496, 2, 1])
})

test('while nobody searches, the words are in a file, from which only changed documents are missing', async () => {
  // Only these timers are faked: the rest of 4 s and the patience of 60 s pass at once, while
  // files are really read and written.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const folder = await makeTestFolder()
  const file = new WordsFile({ folder, buildId: 'one' })
  const { start, change, takeRead } = makeDocuments()
  const first = start(file)
  change(first.words, numbers, 'common before')
  expect(await first.count('common')).toBe(500)
  await vi.advanceTimersByTimeAsync(60_000)
  await vi.waitFor(() => readFile(join(folder, 'words')), { timeout: 60_000 })
  takeRead()

  // Sources, which no search gives, leave them there.
  const fileRead = vi.spyOn(file, 'read')
  const sources = numbers.map((number) => `sources/${number}.md`)
  first.words.learn(new Map(sources.map((path) => [path, indexedDocument(path)])))
  // Longer than the rest of 4 s, after which learning would have read the file.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(fileRead).not.toHaveBeenCalled()

  const expectChanged = async (count: (text: string) => Promise<number>) => {
    // Of 500 documents, 3 is deleted, and 1 and 2 have the new text: 500 - 1 = 499, and 500 - 3 =
    // 497.
    expect(await Promise.all(['common', 'before', 'after'].map(count))).toEqual([499, 497, 2])
  }
  change(first.words, [1, 2], 'common after')
  change(first.words, [3])
  await expectChanged(first.count)
  expect(takeRead()).toEqual(['1.md', '2.md'])

  // Three changes are too few to write the file again, so it still has the old words and this
  // start reads 1 and 2 once more.
  await expectChanged(start(file).count)
  expect(takeRead()).toEqual(['1.md', '2.md'])

  await expectChanged(start(new WordsFile({ folder, buildId: 'two' })).count)
  expect(takeRead()).toHaveLength(499)

  const bytes = await readFile(join(folder, 'words'))
  // Overwrites four bytes, 100 to 103. The damaged file must count as none, so all 499 documents
  // are read.
  await writeFile(join(folder, 'words'), bytes.fill(1, 100, 104))
  await expectChanged(start(file).count)
  expect(takeRead()).toHaveLength(499)
})

test('the words of another workspace are not kept with those of this one', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const folder = await makeTestFolder()
  const file = new WordsFile({ folder, buildId: 'one' })
  const isKept = async (text: string) => (await readFile(join(folder, 'words'))).includes(text)
  const learn = async (numbers: number[], text: string) => {
    const { start, change } = makeDocuments()
    const { words, count } = start(file)
    change(words, numbers, text)
    expect(await count(text)).toBe(numbers.length)
    await vi.advanceTimersByTimeAsync(60_000)
    await vi.waitFor(async () => expect(await isKept(text)).toBe(true), { timeout: 60_000 })
  }
  await learn(numbers, 'former')
  // Only 100 of the 500 revisions in the file have a key here, not more than half, so the index
  // begins anew. Yet 100 exceeds 50, so the file is written.
  await learn(numbers.slice(0, 100), 'present')
  expect(await isKept('former')).toBe(false)
})

test('the words of two workspaces can be written at the same moment', async () => {
  const folder = await makeTestFolder()
  const file = new WordsFile({ folder, buildId: 'one' })
  const words = new WordIndex<'text'>({ text: 1 }).content
  const first = file.write({ words, revisions: [] })
  // Waits until the first write has put something in the folder, so that the second begins while
  // it may still be under way.
  while ((await readdir(folder)).length === 0);
  await Promise.all([first, file.write({ words, revisions: [] })])
  expect(await readdir(folder)).toEqual(['words'])
})
