/*
 * Builds a library catalog of 4,000 documents with text and times status changes, searches, the
 * check at opening, the saving and reading of a very large sheet, and the rebuilding of the
 * search. The floor is a second connection to the same catalog file that runs bare SQL on the same
 * tables. The steps build on one another: the sheets saved halfway replace the text of the first
 * items, and the reads after them depend on it.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout } from 'node:timers/promises'
import Database from 'better-sqlite3'
import { LibraryCatalog } from '../src/library/catalog/LibraryCatalog.ts'
import { makeExtractedContent } from '../src/library/extraction/makeExtractedContent.ts'
import { sha256Hex } from '../src/shared/node/sha256Hex.ts'
import { type LibraryItem, libraryQuerySchema } from '../src/shared/records/library.ts'
import { medianTimes, report, timeOf } from './report.ts'

const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
const catalog = new LibraryCatalog(folder, { workspaceId: 'work' })
const file = join(folder, '.tav/library/catalog.sqlite')
const now = new Date().toISOString()
/**
 * Made words of four letters: number 36 is `10` in base 36 and becomes `qq10`.
 */
const words = Array.from({ length: 20_000 }, (_, word) => word.toString(36).padStart(4, 'q'))
/**
 * The same seed gives the same text every time. Seed 1 takes the words 7919, 7950 and 8043 first;
 * the square makes the steps grow, so neighboring texts do not simply repeat one another's order.
 */
const textOf = (seed: number, length: number) =>
  Array.from(
    { length },
    (_, index) => words[(seed * 7919 + index * index * 31) % words.length],
  ).join(' ')

/** As after twenty years. */
const items = Array.from({ length: 4000 }, (_, index): LibraryItem => {
  const revision = sha256Hex(String(index))
  const name = `Report ${index}.txt`
  return {
    schemaVersion: 1,
    itemId: `item-${index}`,
    workspaceId: 'work',
    displayName: name,
    relativePath: `Year ${index % 20}/${name}`,
    mediaType: 'text/plain',
    contentKind: 'text',
    size: 20_000,
    contentHash: revision,
    revision,
    sourceMemoryPath: `Sources/${name}.md`,
    extractionStatus: 'queued',
    analysisStatus: 'queued',
    importedAt: now,
    discoveredAt: now,
    updatedAt: now,
    missingAt: null,
    provenance: [],
  }
})
const contentOf = (item: LibraryItem, texts: string[]) =>
  makeExtractedContent(item, {
    method: 'local-text:utf-8',
    truncated: false,
    segments: texts.map((text, index) => ({
      text,
      locator: { kind: 'sheet-cell', sheet: 'One', cell: `A${index + 1}` },
    })),
  })
catalog.together(() => {
  for (const item of items) catalog.upsert(item)
})
// 4,000 words of four letters with spaces between them are 19,999 characters, about the size each
// item states.
for (const [index, item] of items.entries())
  await catalog.saveExtractedContent(contentOf(item, [textOf(index, 4000)]))

const floor = new Database(file)
const update = floor.prepare('UPDATE library_items SET analysis_status = ? WHERE item_id = ?')
let count = 0
const [changing, updating] = await medianTimes(
  300,
  () => {
    // Only this callback raises the count. The floor updates the item it points to, so both work
    // on the same row, and each sets a status that differs from the other's.
    const { itemId, revision } = items[++count]!
    catalog.setStatuses(itemId, revision, { analysisStatus: 'analyzing' })
  },
  () => void update.run('ready', items[count]!.itemId),
)
report('A change of status', changing, updating, 3)

/**
 * Shared by the count and the page, so both speak of the same matches: the number of all, and the
 * newest 50.
 */
const found = `FROM library_items WHERE missing_at IS NULL
  AND rowid IN (SELECT rowid FROM library_fts WHERE library_fts MATCH ?)`
const total = floor.prepare(`SELECT count(*) ${found}`)
const page = floor.prepare(
  `SELECT * ${found} ORDER BY imported_at DESC, relative_path COLLATE NOCASE LIMIT 50`,
)
const [searching, selecting] = await medianTimes(
  50,
  () => void catalog.query(libraryQuerySchema.parse({ text: words[++count % 5000]! })),
  () => {
    // The quotes keep FTS5 from reading the word as query syntax, and the star after them also
    // finds longer words that begin with it.
    const match = `"${words[count % 5000]}"*`
    total.get(match)
    page.all(match)
  },
)
report('A search for a word in 4,000 documents', searching, selecting, 2)
const [checking, counting] = await medianTimes(
  5,
  () => void catalog.hasForeignSearch(),
  () => void floor.prepare('SELECT count(*) FROM library_items').get(),
)
report('Whether the search is sound, at each opening', checking, counting)

const cells = Array.from({ length: 100_000 }, (_, index) => `A${index}: ${textOf(index, 4)}`)
/**
 * Five rounds take five of the six sheets from the end, and the pause below takes the last one,
 * that of `item-0`. More rounds would need more sheets.
 */
const sheets = items.slice(0, 6).map((item) => contentOf(item, cells))
const plainSheet = contentOf(items[0]!, cells)
floor.exec('CREATE VIRTUAL TABLE plain USING fts5 (body)')
const insert = floor.prepare('INSERT INTO plain VALUES (?)')
const [saving, writing] = await medianTimes(
  5,
  () => catalog.saveExtractedContent(sheets.pop()!),
  () => {
    // The least that saving must do: one JSON file and one row of full text.
    writeFileSync(join(folder, 'plain.json'), JSON.stringify(plainSheet, null, 2))
    insert.run(cells.join('\n'))
  },
)
report('Saving the text of a sheet with 100,000 cells', saving, writing, 1.2)
const pause = await longestPause(() => catalog.saveExtractedContent(sheets.pop()!))
console.log(`Longest pause meanwhile: ${pause.toFixed(0)} ms`)
/**
 * `item-0` holds the large sheet by now. The first page has to be read before the next, since it
 * is the measure for it.
 */
const firstPage = await timeOf(() => catalog.read('item-0', 0, 100).then(() => {}))
const nextPage = await timeOf(() => catalog.read('item-0', 5000, 100).then(() => {}))
report('The next page of its text', nextPage, firstPage, 0.05)

const rebuildPause = await longestPause(() => catalog.rebuildDerivedSearch())
console.log(`Longest pause while the search is made anew: ${rebuildPause.toFixed(0)} ms; aim 50`)
floor.close()
catalog.close()
rmSync(folder, { recursive: true })

async function longestPause(work: () => Promise<unknown>) {
  const delays = monitorEventLoopDelay({ resolution: 1 })
  delays.enable()
  await work()
  // A pause is noted when it has ended.
  await setTimeout(5)
  delays.disable()
  // The histogram counts nanoseconds, so 1e6 of them make a millisecond.
  return delays.max / 1e6
}
