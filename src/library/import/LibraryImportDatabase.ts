/*
 * Keeps what imports plan and do in one SQLite file under the workspace's product folder. Planning
 * stores an inspection with numbered candidates and exceptions; a run then turns candidates from
 * pending to completed, links them to its batch and notes the library items the batch touched. Row
 * types use the column names, so a row can be read, spread with a change and written back without
 * mapping. The methods are synchronous, and a group of writes is atomic when the caller wraps it
 * in together. The SQL conditions near the end are shared by several queries, so that they agree
 * on what counts as a copy, a note or a duplicate.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type Database from 'better-sqlite3'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { openDatabase, readWhole } from '../../shared/node/storage/openDatabase.ts'
import { StatementCache } from '../../shared/node/storage/StatementCache.ts'
import type { LibraryContentKind } from '../../shared/records/library.ts'
import type {
  ImportException,
  LibraryImportBatch,
  LibraryImportProgress,
} from '../../shared/records/libraryImports.ts'

/**
 * Both copy actions count as library files in sums, 'memory' counts as a note, and the two
 * duplicate actions count in neither. An 'exception' row stays in the table with its path and
 * hash, which is what lets overrideException bring it back into the plan.
 */
export type CandidateAction =
  'copy' | 'copy-inert' | 'duplicate' | 'memory' | 'memory-duplicate' | 'exception'

/** What an import will do with one file. */
export interface Candidate {
  inspection_id: string
  /**
   * Unique within one inspection. It fixes the order of work and serves as the cursor for
   * pendingCandidates.
   */
  sequence: number
  source_path: string
  source_relative: string
  /**
   * For memory actions this is a path within the memory, which evidenceReferencePage passes to
   * readByPath; for copies it is a place in the library. Null when the file has no place.
   */
  destination_relative: string | null
  size: number
  mtime_ms: number
  source_hash: string | null
  action: CandidateAction
  media_type: string | null
  content_kind: LibraryContentKind | null
  state: 'pending' | 'completed'
  item_id: string | null
}

/**
 * The counts are stored figures and aren't derived from the candidates, so a change to the plan
 * after inspection has to adjust them too, as overrideException does.
 */
export interface InspectionRow {
  inspection_id: string
  source_path: string
  source_label: string
  created_at: string
  total_files: number
  total_bytes: number
  included_files: number
  included_bytes: number
  duplicate_files: number
  ignored_files: number
  exception_count: number
  detected_memory_roots_json: string
}

/**
 * One inspection may have several batches. created_at holds the startedAt of the first progress
 * saved, and result_json stays null until a save brings a result.
 */
export interface BatchRow {
  batch_id: string
  inspection_id: string
  progress_json: string
  result_json: string | null
  state: LibraryImportBatch['state']
  created_at: string
  updated_at: string
}

export interface BatchItem {
  /**
   * The revision given when the item was first noted for this batch; addBatchItem doesn't
   * overwrite it later.
   */
  item_id: string
  original_revision: string
  newly_created: 0 | 1
}

export type NewException = Omit<ImportException, 'exceptionId' | 'overrideAllowed'> & {
  overrideAllowed?: boolean
}

type Values = Record<string, unknown>

/** Records keep no more of a path, though a disk may have longer ones. */
export const longestPath = 4000

/** What every import has planned and done, so that it goes on after a stop and can be taken back. */
export class LibraryImportDatabase {
  #database: Database.Database
  #statements: StatementCache

  constructor(workspace: string) {
    this.#database = openDatabase(
      join(workspace, productFolder, 'imports', 'imports.sqlite'),
      tables,
      readWhole,
    )
    this.#statements = new StatementCache(this.#database)
  }

  close() {
    this.#database.close()
  }

  /** Runs changes as one. */
  together<T>(work: () => T): T {
    // An immediate transaction takes the write lock at its start, so work that reads first and
    // writes later can't lose the lock to another connection in between. If work throws,
    // everything is rolled back. It has to be synchronous, because the transaction ends when the
    // function returns.
    return this.#database.transaction(work).immediate()
  }

  /**
   * Row is a cast that nothing checks at run time, so the selected columns must match the type the
   * caller names. No match gives undefined.
   */
  get<Row>(sql: string, values: Values) {
    return this.#statements.prepare(sql).get(values) as Row | undefined
  }

  all<Row>(sql: string, values: Values = {}) {
    return this.#statements.prepare(sql).all(values) as Row[]
  }

  run(sql: string, values: Values) {
    this.#statements.prepare(sql).run(values)
  }

  // Inspections.

  inspection(inspectionId: string) {
    return this.get<InspectionRow>(
      'SELECT * FROM inspections WHERE inspection_id = @inspectionId',
      {
        inspectionId,
      },
    )
  }

  /**
   * Replaces the whole row, so a caller that changes one count has to pass the other columns as
   * well.
   */
  saveInspection(row: InspectionRow) {
    this.run(`INSERT OR REPLACE INTO inspections VALUES ${inspectionValues}`, { ...row })
  }

  /** An inspection under the same id begins anew; its batches stay. */
  forgetPlan(inspectionId: string) {
    // Exceptions go by inspection alone, so those noted by its batches are deleted along with
    // those from planning. The row in inspections isn't touched here.
    this.run('DELETE FROM candidates WHERE inspection_id = @inspectionId', { inspectionId })
    this.run('DELETE FROM import_exceptions WHERE inspection_id = @inspectionId', { inspectionId })
  }

  // Candidates.

  addCandidate(candidate: Candidate) {
    // A plain INSERT: a sequence used twice in one inspection fails on the primary key instead of
    // quietly replacing an earlier file.
    this.run(`INSERT INTO candidates VALUES ${candidateValues}`, { ...candidate })
  }

  saveCandidate(candidate: Candidate) {
    this.run(`INSERT OR REPLACE INTO candidates VALUES ${candidateValues}`, { ...candidate })
  }

  /** Notes that a file is done, and which batch did it. */
  completeCandidate(batchId: string, candidate: Candidate) {
    // Stores the candidate as the caller holds it, including an item_id or a destination set
    // during the run. This and the next write are separate statements, so they need together if
    // they are to succeed or fail as one.
    this.saveCandidate({ ...candidate, state: 'completed' })
    // Noting the same file twice for a batch changes nothing. The spread candidate has more names
    // than the statement uses, which better-sqlite3 accepts.
    this.run(
      'INSERT OR IGNORE INTO import_batch_candidates VALUES (@batchId, @inspection_id, @sequence)',
      { batchId, ...candidate },
    )
  }

  /** Pending ones, in the order in which they were found. */
  pendingCandidates(
    inspectionId: string,
    actions: CandidateAction[],
    after: number,
    limit: number,
  ) {
    // Paging goes by sequence and not by OFFSET, because finished rows drop out of the pending
    // ones. With sequences 1 to 4 and a limit of 2, once 1 and 2 are completed an OFFSET of 2
    // would skip 3 and 4, while sequence > 2 finds them. The actions travel as one JSON parameter,
    // so the SQL text stays the same for a list of any length; an empty list finds nothing.
    return this.all<Candidate>(
      `SELECT * FROM candidates WHERE inspection_id = @inspectionId AND state = 'pending'
        AND sequence > @after AND action IN (SELECT value FROM json_each(@actions))
       ORDER BY sequence LIMIT @limit`,
      { inspectionId, actions: JSON.stringify(actions), after, limit },
    )
  }

  /** Where a file with this content goes already. */
  plannedPlace(inspectionId: string, hash: string) {
    // Duplicates count too, since they carry the place of the file they repeat. An inert copy
    // isn't offered as the place for other files with its content. With several matches, the
    // lowest sequence wins.
    const candidate = this.get<Pick<Candidate, 'destination_relative'>>(
      `SELECT destination_relative FROM candidates
       WHERE inspection_id = @inspectionId AND source_hash = @hash
        AND action IN ('copy', 'duplicate') AND destination_relative IS NOT NULL
       ORDER BY sequence LIMIT 1`,
      { inspectionId, hash },
    )
    return candidate?.destination_relative ?? null
  }

  /** What is planned for a place of the library, whatever the letter case. */
  plannedHash(inspectionId: string, destination: string) {
    // Inert copies count here, unlike in plannedPlace, because they occupy their place all the
    // same. NOCASE lets 'PLANS.txt' find 'plans.txt', and the index candidates_destination has the
    // same collation, so that it can serve this search. The result is undefined when the place is
    // free in the plan.
    const candidate = this.get<{ source_hash: string }>(
      `SELECT source_hash FROM candidates
       WHERE inspection_id = @inspectionId AND destination_relative = @destination COLLATE NOCASE
        AND action IN ('copy', 'copy-inert', 'duplicate') AND source_hash IS NOT NULL
       ORDER BY sequence LIMIT 1`,
      { inspectionId, destination },
    )
    return candidate?.source_hash
  }

  sums(inspectionId: string) {
    // An aggregate without GROUP BY yields one row even for an unknown inspection, hence the
    // non-null assertion and zeros instead of nulls. Example: a completed copy of 10 bytes and a
    // pending inert copy of 5 give copyBytes 15, pendingCopyBytes 5 and completedBytes 10.
    return this.get<{
      copyFiles: number
      copyBytes: number
      memoryFiles: number
      memoryBytes: number
      pendingCopyBytes: number
      completedFiles: number
      completedBytes: number
    }>(
      `SELECT ${sum('1', isCopy)} AS copyFiles, ${sum('size', isCopy)} AS copyBytes,
        ${sum('1', isMemory)} AS memoryFiles, ${sum('size', isMemory)} AS memoryBytes,
        ${sum('size', `${isCopy} AND state = 'pending'`)} AS pendingCopyBytes,
        ${sum('1', isDone)} AS completedFiles, ${sum('size', isDone)} AS completedBytes
       FROM candidates WHERE inspection_id = @inspectionId`,
      { inspectionId },
    )!
  }

  /** What all runs of a batch have brought in. */
  broughtIn(batchId: string) {
    // Goes by the links that completeCandidate writes, so a batch that was paused and resumed is
    // summed over all its runs. Both kinds of duplicate count as duplicates, and bytes count for
    // copies alone.
    return this.get<{ notes: number; duplicates: number; copiedBytes: number }>(
      `SELECT ${sum('1', isMemory)} AS notes, ${sum('1', isDuplicate)} AS duplicates,
        ${sum('size', isCopy)} AS copiedBytes
       FROM import_batch_candidates JOIN candidates USING (inspection_id, sequence)
       WHERE batch_id = @batchId`,
      { batchId },
    )!
  }

  // Exceptions.

  addException(inspectionId: string, exception: NewException, batchId: string | null = null) {
    const { kind, destinationPath, detail, overrideAllowed = false } = exception
    // The shortened path is used for the delete as well as the insert, so an overlong path still
    // matches its own earlier row.
    const sourcePath = exception.sourcePath.slice(0, longestPath)
    const isSame = `inspection_id = @inspectionId AND batch_id IS @batchId AND kind = @kind
      AND source_path = @sourcePath`
    const values = { inspectionId, batchId, kind, sourcePath }
    // A run that goes on meets what it could not read before.
    if (batchId) this.run(`DELETE FROM import_exceptions WHERE ${isSame}`, values)
    // better-sqlite3 binds no booleans, so the flag is stored as 0 or 1, and exceptions turns it
    // back. The id is made anew on each insert, so an exception replaced by a resumed run gets a
    // different one.
    this.run(
      `INSERT INTO import_exceptions VALUES (@exceptionId, @inspectionId, @batchId, @kind,
        @sourcePath, @destinationPath, @detail, @overrideAllowed)`,
      {
        ...values,
        exceptionId: randomUUID(),
        destinationPath,
        detail,
        overrideAllowed: Number(overrideAllowed),
      },
    )
  }

  /** Those of the inspection, and of one batch or of all. */
  exceptions(inspectionId: string, batchId: string | null, offset: number, limit: number) {
    // With a batch id, the page holds that batch's exceptions and those from planning, whose
    // batch_id is null; with null it holds everything of the inspection. The ids are random, so
    // this order keeps pages steady but says nothing about when an exception was found.
    return this.all<ExceptionRow>(
      `SELECT exception_id AS exceptionId, kind, source_path AS sourcePath,
        destination_path AS destinationPath, detail, override_allowed AS overrideAllowed
       FROM import_exceptions WHERE ${isOfBatch}
       ORDER BY exception_id LIMIT @limit OFFSET @offset`,
      { inspectionId, batchId, offset, limit },
    ).map((row): ImportException => ({ ...row, overrideAllowed: row.overrideAllowed === 1 }))
  }

  countExceptions(inspectionId: string, batchId: string) {
    // Uses the same condition as exceptions, so the total fits the pages.
    return this.get<{ count: number }>(
      `SELECT count(*) AS count FROM import_exceptions WHERE ${isOfBatch}`,
      { inspectionId, batchId },
    )!.count
  }

  // Batches.

  batch(batchId: string) {
    return this.get<BatchRow>('SELECT * FROM import_batches WHERE batch_id = @batchId', { batchId })
  }

  saveProgress(
    inspectionId: string,
    progress: LibraryImportProgress,
    state: BatchRow['state'],
    result: string | null = null,
  ) {
    const { batchId, startedAt, updatedAt } = progress
    // The first save creates the batch; later ones leave its inspection and created_at alone.
    // Through coalesce, a save without a result keeps the one stored before, so progress can be
    // written after completion without losing it.
    this.run(
      `INSERT INTO import_batches VALUES
        (@batchId, @inspectionId, @progress, @result, @state, @startedAt, @updatedAt)
       ON CONFLICT (batch_id) DO UPDATE SET progress_json = excluded.progress_json,
        result_json = coalesce(excluded.result_json, result_json), state = excluded.state,
        updated_at = excluded.updated_at`,
      {
        batchId,
        inspectionId,
        result,
        state,
        startedAt,
        updatedAt,
        progress: JSON.stringify(progress),
      },
    )
  }

  batchItems(batchId: string) {
    return this.all<BatchItem>(
      `SELECT item_id, original_revision, newly_created FROM import_batch_items
       WHERE batch_id = @batchId`,
      { batchId },
    )
  }

  /** What the batch itself has created stays noted as such. */
  addBatchItem(batchId: string, itemId: string, revision: string, isNew: boolean) {
    // The first note for an item wins. If a resumed run meets an item the batch created earlier
    // and passes isNew as false, newly_created stays 1.
    this.run(
      `INSERT INTO import_batch_items VALUES (@batchId, @itemId, @revision, @isNew)
       ON CONFLICT DO NOTHING`,
      { batchId, itemId, revision, isNew: Number(isNew) },
    )
  }
}

type ExceptionRow = Omit<ImportException, 'overrideAllowed'> & { overrideAllowed: 0 | 1 }

/**
 * These fragments name columns without a table, so a query that uses them needs candidates in its
 * FROM clause.
 */
const isCopy = "action IN ('copy', 'copy-inert')"
const isMemory = "action = 'memory'"
const isDuplicate = "action IN ('duplicate', 'memory-duplicate')"
/**
 * The parentheses matter: AND binds tighter than OR, and without them pending copies would count
 * as done.
 */
const isDone = `(${isCopy} OR ${isMemory}) AND state = 'completed'`
const isOfBatch = `inspection_id = @inspectionId
  AND (@batchId IS NULL OR batch_id IS NULL OR batch_id = @batchId)`

function sum(value: string, condition: string) {
  // CASE without ELSE gives null, which sum skips, and coalesce turns a sum over nothing into 0. A
  // value of '1' makes it a count. Both arguments become SQL text, so pass constants and leave
  // data to named parameters.
  return `coalesce(sum(CASE WHEN ${condition} THEN ${value} END), 0)`
}

/**
 * The INSERT names no columns, so this list has to follow the column order of the table. A new
 * column must be added at the same position in both, and the same holds for candidateValues.
 */
const inspectionValues = `(@inspection_id, @source_path, @source_label, @created_at, @total_files,
  @total_bytes, @included_files, @included_bytes, @duplicate_files, @ignored_files,
  @exception_count, @detected_memory_roots_json)`

const candidateValues = `(@inspection_id, @sequence, @source_path, @source_relative,
  @destination_relative, @size, @mtime_ms, @source_hash, @action, @media_type, @content_kind,
  @state, @item_id)`

/**
 * IF NOT EXISTS lets the script run on a file that has the tables already, but it also leaves such
 * tables as they are: a column added here doesn't reach them by itself. The last table can do
 * without inspection_id in its key, because a batch belongs to one inspection.
 */
const tables = `
  CREATE TABLE IF NOT EXISTS inspections (
    inspection_id TEXT PRIMARY KEY,
    source_path TEXT NOT NULL,
    source_label TEXT NOT NULL,
    created_at TEXT NOT NULL,
    total_files INTEGER NOT NULL,
    total_bytes INTEGER NOT NULL,
    included_files INTEGER NOT NULL,
    included_bytes INTEGER NOT NULL,
    duplicate_files INTEGER NOT NULL,
    ignored_files INTEGER NOT NULL,
    exception_count INTEGER NOT NULL,
    detected_memory_roots_json TEXT NOT NULL
  );

  CREATE TABLE IF NOT EXISTS candidates (
    inspection_id TEXT NOT NULL,
    sequence INTEGER NOT NULL,
    source_path TEXT NOT NULL,
    source_relative TEXT NOT NULL,
    destination_relative TEXT,
    size INTEGER NOT NULL,
    mtime_ms REAL NOT NULL,
    source_hash TEXT,
    action TEXT NOT NULL,
    media_type TEXT,
    content_kind TEXT,
    state TEXT NOT NULL DEFAULT 'pending',
    item_id TEXT,
    PRIMARY KEY (inspection_id, sequence)
  );
  CREATE INDEX IF NOT EXISTS candidates_action ON candidates (inspection_id, action, sequence);
  CREATE INDEX IF NOT EXISTS candidates_hash ON candidates (inspection_id, source_hash, sequence);
  CREATE INDEX IF NOT EXISTS candidates_destination
    ON candidates (inspection_id, destination_relative COLLATE NOCASE, sequence);
  CREATE INDEX IF NOT EXISTS candidates_source
    ON candidates (inspection_id, source_relative COLLATE NOCASE);

  CREATE TABLE IF NOT EXISTS import_exceptions (
    exception_id TEXT PRIMARY KEY,
    inspection_id TEXT NOT NULL,
    batch_id TEXT,
    kind TEXT NOT NULL,
    source_path TEXT NOT NULL,
    destination_path TEXT,
    detail TEXT NOT NULL,
    override_allowed INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS import_exceptions_batch
    ON import_exceptions (batch_id, inspection_id, exception_id);
  CREATE INDEX IF NOT EXISTS import_exceptions_inspection
    ON import_exceptions (inspection_id, exception_id);

  CREATE TABLE IF NOT EXISTS import_batches (
    batch_id TEXT PRIMARY KEY,
    inspection_id TEXT NOT NULL,
    progress_json TEXT NOT NULL,
    result_json TEXT,
    state TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );

  CREATE TABLE IF NOT EXISTS import_batch_items (
    batch_id TEXT NOT NULL,
    item_id TEXT NOT NULL,
    original_revision TEXT NOT NULL,
    newly_created INTEGER NOT NULL,
    PRIMARY KEY (batch_id, item_id)
  );

  -- The files that a batch is done with, before and after each pause.
  CREATE TABLE IF NOT EXISTS import_batch_candidates (
    batch_id TEXT NOT NULL,
    inspection_id TEXT NOT NULL,
    sequence INTEGER NOT NULL,
    PRIMARY KEY (batch_id, sequence)
  );
`
