import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type Database from 'better-sqlite3'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { openDatabase } from '../../shared/node/storage/openDatabase.ts'
import { StatementCache } from '../../shared/node/storage/StatementCache.ts'
import {
  type AnalysisStatus,
  type ExtractedContent,
  type ExtractionStatus,
  type LibraryItem,
  type LibraryItemDetail,
  type LibraryQuery,
  libraryItemDetailSchema,
  libraryItemSchema,
  libraryPageSchema,
  type ProcessingException,
  processingExceptionSchema,
} from '../../shared/records/library.ts'
import type { WorkspaceManifest } from '../../shared/records/workspaceManifest.ts'
import { catalogTables } from './catalogTables.ts'
import { contentPathOf, ExtractedContents } from './ExtractedContents.ts'
import { type ItemRow, itemFromRow, libraryItemFromRow, rowOfItem } from './itemRows.ts'
import { insertSearchRow, rebuildSearch, type SearchRow } from './rebuildSearch.ts'
import { matchExpression, searchableLongText, searchableText } from './searchText.ts'

export interface LibraryStatuses {
  extractionStatus?: ExtractionStatus
  analysisStatus?: AnalysisStatus
}

interface ExtractionRow {
  revision: string
  method: string
  content_path: string
}

const longestQuote = 4000
const mostExceptions = 50
const longestDetail = 2000

/**
 * All documents of the library, what they say, and what went wrong with them. Whatever is only read
 * from the database answers at once.
 */
export class LibraryCatalog {
  #workspaceId: string
  #contents: ExtractedContents
  #database: Database.Database
  #statements: StatementCache

  constructor(workspace: string, { workspaceId }: Pick<WorkspaceManifest, 'workspaceId'>) {
    this.#workspaceId = workspaceId
    const folder = join(workspace, productFolder, 'library')
    mkdirSync(join(folder, 'content'), { recursive: true })
    this.#contents = new ExtractedContents(folder)
    this.#database = openDatabase(join(folder, 'catalog.sqlite'), catalogTables, readItems)
    this.#statements = new StatementCache(this.#database)
  }

  close() {
    this.#database.close()
  }

  // Finding items.

  query(query: LibraryQuery) {
    const { text, kinds, extractionStatuses, analysisStatuses, recentOnly, offset, limit } = query
    const conditions = [
      'workspace_id = @workspaceId',
      'missing_at IS NULL',
      kinds.length && isAmong('content_kind', 'kinds'),
      extractionStatuses.length && isAmong('extraction_status', 'extractionStatuses'),
      analysisStatuses.length && isAmong('analysis_status', 'analysisStatuses'),
      recentOnly && 'imported_at IS NOT NULL',
      text.trim() && 'rowid IN (SELECT rowid FROM library_fts WHERE library_fts MATCH @match)',
    ]
    const found = `FROM library_items WHERE ${conditions.filter(Boolean).join(' AND ')}`
    const values = {
      workspaceId: this.#workspaceId,
      kinds: JSON.stringify(kinds),
      extractionStatuses: JSON.stringify(extractionStatuses),
      analysisStatuses: JSON.stringify(analysisStatuses),
      match: text.trim() && matchExpression(text),
    }
    const total = this.#value<number>(`SELECT count(*) ${found}`, values)!
    // Whole rows are read for one page alone.
    const items = this.#statements
      .prepare(
        `SELECT * FROM library_items
       WHERE rowid IN (SELECT rowid ${found} ${newestFirst} LIMIT @limit OFFSET @offset)
       ${newestFirst}`,
      )
      .all({ ...values, limit, offset })
      .map((row) => itemFromRow(row as ItemRow))
    const end = offset + items.length
    return libraryPageSchema.parse({ items, total, nextOffset: end < total ? end : null })
  }

  get(itemId: string) {
    return this.#item('WHERE item_id = @itemId', { itemId })
  }

  /** Whatever the letter case of the path; also one that is missing. */
  getByPath(path: string) {
    return this.#item('WHERE relative_path = @path', { path })
  }

  /** The present one that was discovered first. */
  getByHash(hash: string) {
    return this.#item(
      `WHERE content_hash = @hash AND missing_at IS NULL ORDER BY discovered_at, item_id LIMIT 1`,
      { hash },
    )
  }

  /** Up to two present ones, the newest first. */
  getActiveByHash(hash: string) {
    return this.#items(
      `WHERE content_hash = @hash AND missing_at IS NULL
       ORDER BY discovered_at DESC, item_id LIMIT 2`,
      { hash },
    )
  }

  /** Up to two missing ones, the latest first. */
  getMissingByHash(hash: string) {
    return this.#items(
      `WHERE content_hash = @hash AND missing_at IS NOT NULL
       ORDER BY missing_at DESC, item_id LIMIT 2`,
      { hash },
    )
  }

  /** Of all present ones. */
  presentPaths() {
    return this.#statements
      .prepare('SELECT relative_path FROM library_items WHERE missing_at IS NULL')
      .pluck()
      .all() as string[]
  }

  /**
   * Present ones that were not read or not analysed yet, those that nobody has read first. `awaits`
   * says for which ability one was left waiting.
   */
  unfinished() {
    return this.#statements
      .prepare(
        `SELECT item_id AS itemId, media_type AS mediaType, CASE
         WHEN extraction_status IN ('ready', 'metadata-only')
           THEN CASE analysis_status WHEN 'awaiting-capability' THEN 'analysed' END
         WHEN extraction_status <> 'awaiting-capability' THEN NULL
         WHEN content_kind IN ('audio', 'video') THEN 'heard'
         ELSE 'seen' END AS awaits
       FROM library_items
       WHERE missing_at IS NULL AND (
         extraction_status IN ('queued', 'extracting', 'awaiting-capability')
         OR extraction_status IN ('ready', 'metadata-only')
           AND analysis_status IN ('queued', 'analyzing', 'awaiting-capability'))
       ORDER BY extraction_status IN ('ready', 'metadata-only'),
         imported_at DESC NULLS LAST, relative_path`,
      )
      .all() as {
      itemId: string
      mediaType: string
      awaits: 'analysed' | 'heard' | 'seen' | null
    }[]
  }

  // Changing items.

  /** Runs changes as one: all of them count or none, and thousands take little longer than one. */
  together<T>(work: () => T): T {
    return this.#database.inTransaction ? work() : this.#database.transaction(work).immediate()
  }

  upsert(value: LibraryItem) {
    const item = libraryItemSchema.parse(value)
    const { itemId, relativePath, displayName } = item
    this.together(() => {
      const before = this.#item('WHERE item_id = @itemId', { itemId })
      this.#run(upsertItem, rowOfItem(item))
      // Writing a search row takes a thousand times as long as the rest.
      const isSame = before?.relativePath === relativePath && before.displayName === displayName
      if (!isSame) this.#replaceSearchEntry(item, this.#searchBody(itemId))
    })
  }

  /**
   * Changes nothing but the statuses, and only while the item has this revision: it may have been
   * moved, changed or lost since somebody began to work on it. Answers the item, or null if it wasn't.
   */
  setStatuses(itemId: string, revision: string, statuses: LibraryStatuses) {
    const { extractionStatus = null, analysisStatus = null } = statuses
    const row = this.#statements
      .prepare(
        `UPDATE library_items SET
         extraction_status = coalesce(@extractionStatus, extraction_status),
         analysis_status = coalesce(@analysisStatus, analysis_status),
         updated_at = @now
       WHERE item_id = @itemId AND revision = @revision RETURNING *`,
      )
      .get({ itemId, revision, extractionStatus, analysisStatus, now: timeNow() })
    return row ? libraryItemFromRow(row as ItemRow) : null
  }

  /** Changes nothing but where its note lies: somebody else may have changed the rest meanwhile. */
  relink({ itemId, sourceMemoryPath }: Pick<LibraryItem, 'itemId' | 'sourceMemoryPath'>) {
    this.#run(
      'UPDATE library_items SET source_memory_path = @sourceMemoryPath WHERE item_id = @itemId',
      { itemId, sourceMemoryPath },
    )
  }

  /** What its document said stays on the disk. */
  remove(itemId: string) {
    this.together(() => {
      this.#run(
        `DELETE FROM library_fts WHERE rowid = (SELECT rowid FROM library_items
         WHERE item_id = @itemId)`,
        { itemId },
      )
      this.#run('DELETE FROM library_items WHERE item_id = @itemId', { itemId })
    })
  }

  markMissing(path: string, time: string) {
    this.#run(
      'UPDATE library_items SET missing_at = @time, updated_at = @time WHERE relative_path = @path',
      { path, time },
    )
  }

  // What documents say.

  async saveExtractedContent(content: ExtractedContent) {
    await this.#contents.write(content)
    await this.#takeInContent(content)
  }

  /**
   * Takes over what an earlier catalog knew of this revision, as far as it lies on the disk. Answers
   * whether there was anything.
   */
  async restoreExtractedContent({ itemId, revision }: Pick<LibraryItem, 'itemId' | 'revision'>) {
    const content = await this.#contents.find(itemId, revision)
    if (content) await this.#takeInContent(content)
    return content !== null
  }

  /** The text of the item as it is now; null when nobody has read this revision. */
  async extractedContent(itemId: string) {
    const extraction = this.#extraction(itemId)
    return extraction ? this.#contents.read(extraction.content_path) : null
  }

  async read(itemId: string, offset: number, limit: number): Promise<LibraryItemDetail> {
    const item = this.get(itemId)
    if (!item) throw new ProductError('not-found', 'Library item not found.')
    const extraction = this.#extraction(itemId)
    const content = extraction && (await this.#contents.read(extraction.content_path))
    const all = content?.segments ?? []
    const end = offset + Math.min(100, Math.max(1, limit))
    const segments = all.slice(offset, end)
    return libraryItemDetailSchema.parse({
      item,
      segments,
      citations: segments.map(({ text, locator }) => ({
        itemId,
        sourceRevisionHash: item.revision,
        locator,
        quote: text.length <= longestQuote ? text : null,
        quoteHash: sha256Hex(text),
        method: extraction?.method ?? 'metadata-only',
      })),
      exceptions: this.processingExceptions(itemId),
      totalSegments: all.length,
      nextOffset: end < all.length ? end : null,
    })
  }

  // What went wrong.

  /** An item revision has one of each kind: the latest. */
  recordProcessingException(
    { itemId, revision }: Pick<LibraryItem, 'itemId' | 'revision'>,
    kind: ProcessingException['kind'],
    detail: string,
  ) {
    this.#run(
      `INSERT INTO library_processing_exceptions VALUES
        (@exceptionId, @itemId, @revision, @kind, @detail, @occurredAt, @resolvedAt)
       ON CONFLICT (item_id, revision, kind) DO UPDATE SET
        detail = excluded.detail, occurred_at = excluded.occurred_at,
        resolved_at = excluded.resolved_at`,
      processingExceptionSchema.parse({
        exceptionId: randomUUID(),
        itemId,
        revision,
        kind,
        resolvedAt: null,
        detail: detail.slice(0, longestDetail),
        occurredAt: timeNow(),
      }),
    )
  }

  processingExceptions(itemId: string): ProcessingException[] {
    return this.#statements
      .prepare(
        `SELECT exception_id AS exceptionId, item_id AS itemId, revision, kind, detail,
        occurred_at AS occurredAt, resolved_at AS resolvedAt
       FROM library_processing_exceptions WHERE item_id = @itemId AND resolved_at IS NULL
       ORDER BY occurred_at DESC LIMIT ${mostExceptions}`,
      )
      .all({ itemId })
      .map((row) => processingExceptionSchema.parse(row))
  }

  /** Whether two documents are the same one is for the user to say. */
  resolveProcessingExceptions(itemId: string, revision: string) {
    this.#run(
      `UPDATE library_processing_exceptions SET resolved_at = @now
       WHERE item_id = @itemId AND revision = @revision AND resolved_at IS NULL
        AND kind <> 'reconciliation-required'`,
      { itemId, revision, now: timeNow() },
    )
  }

  // The search.

  /** Takes long with many documents, so a thread writes. Nobody else may use this catalog meanwhile. */
  async rebuildDerivedSearch() {
    const sql = 'SELECT rowid, item_id AS itemId, relative_path AS path, display_name AS name'
    const items = this.#statements.prepare(`${sql} FROM library_items`).all() as SearchRow[]
    const textOf = this.#statements
      .prepare('SELECT search_text FROM library_extractions WHERE item_id = ?')
      .pluck()
    await rebuildSearch(this.#database.name, items, async ({ itemId }) =>
      searchableLongText((textOf.get(itemId) as string | undefined) ?? ''),
    )
  }

  /** Older catalogs gave their search rows other numbers, by which nothing would be found. */
  hasForeignSearch() {
    return this.#value<number>(countForeignRows, {}) !== 0
  }

  async #takeInContent({ itemId, revision, method, segments }: ExtractedContent) {
    const searchText = segments.map(({ text }) => text).join('\n')
    const body = await searchableLongText(searchText)
    this.together(() => {
      // The item may be gone by now.
      const item = this.get(itemId)
      if (!item) return
      this.#run(
        `INSERT OR REPLACE INTO library_extractions VALUES
          (@itemId, @revision, @method, @contentPath, @searchText)`,
        { itemId, revision, method, contentPath: contentPathOf(itemId, revision), searchText },
      )
      this.setStatuses(itemId, revision, { extractionStatus: 'ready' })
      this.#replaceSearchEntry(item, body)
    })
  }

  #replaceSearchEntry({ itemId, relativePath, displayName }: LibraryItem, body: string) {
    const rowid = this.#value<number>('SELECT rowid FROM library_items WHERE item_id = @itemId', {
      itemId,
    })
    this.#run('DELETE FROM library_fts WHERE rowid = @rowid', { rowid })
    this.#run(insertSearchRow, {
      rowid,
      itemId,
      body,
      path: searchableText(relativePath),
      name: searchableText(displayName),
    })
  }

  /** As it stands in the search already. */
  #searchBody(itemId: string) {
    const sql = `SELECT body FROM library_fts
      WHERE rowid = (SELECT rowid FROM library_items WHERE item_id = @itemId)`
    return this.#value<string>(sql, { itemId }) ?? ''
  }

  /** That of an earlier revision is no longer what the document says. */
  #extraction(itemId: string) {
    return this.#statements
      .prepare(
        `SELECT extraction.revision, method, content_path FROM library_extractions AS extraction
       JOIN library_items USING (item_id, revision) WHERE item_id = @itemId`,
      )
      .get({ itemId }) as ExtractionRow | undefined
  }

  #item(condition: string, values: Values) {
    return this.#items(condition, values)[0] ?? null
  }

  #items(condition: string, values: Values) {
    const rows = this.#statements.prepare(`SELECT * FROM library_items ${condition}`).all(values)
    return (rows as ItemRow[]).map(libraryItemFromRow)
  }

  #value<Value>(sql: string, values: Values) {
    return this.#statements.prepare(sql).pluck().get(values) as Value | undefined
  }

  #run(sql: string, values: Values) {
    this.#statements.prepare(sql).run(values)
  }
}

type Values = Record<string, unknown>

const countForeignRows = `
  SELECT count(*) FROM library_items AS item
  LEFT JOIN library_fts_content AS content ON content.id = item.rowid
  WHERE content.c0 IS NOT item.item_id`

/** All items, but not their texts, of which there may be gigabytes. */
function readItems(database: Database.Database) {
  database.prepare(countForeignRows).get()
  database.prepare('SELECT total(length(provenance_json)) FROM library_items').get()
  database.prepare('SELECT count(revision) FROM library_extractions').get()
}

const newestFirst = 'ORDER BY imported_at DESC NULLS LAST, relative_path COLLATE NOCASE'

const upsertItem = `
  INSERT INTO library_items VALUES (
    @item_id, @workspace_id, @relative_path, @display_name, @media_type, @content_kind, @size,
    @content_hash, @revision, @source_memory_path, @extraction_status, @analysis_status,
    @imported_at, @discovered_at, @updated_at, @missing_at, @provenance_json)
  ON CONFLICT (item_id) DO UPDATE SET
    relative_path = excluded.relative_path, display_name = excluded.display_name,
    media_type = excluded.media_type, content_kind = excluded.content_kind, size = excluded.size,
    content_hash = excluded.content_hash, revision = excluded.revision,
    source_memory_path = excluded.source_memory_path,
    extraction_status = excluded.extraction_status, analysis_status = excluded.analysis_status,
    imported_at = excluded.imported_at, updated_at = excluded.updated_at,
    missing_at = excluded.missing_at, provenance_json = excluded.provenance_json`

function isAmong(column: string, list: string) {
  return `${column} IN (SELECT value FROM json_each(@${list}))`
}

function timeNow() {
  return new Date().toISOString()
}
