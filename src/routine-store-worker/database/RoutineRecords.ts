import type { Database } from 'better-sqlite3'
import { asMap } from '../../shared/asMap.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { StatementCache } from '../../shared/node/storage/StatementCache.ts'
import { parseJson } from '../../shared/parseJson.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { assertAbsent } from './assertAbsent.ts'
import { indexedRunColumns } from './columns.ts'
import type { ConfigValues } from './configValues.ts'
import { disagreeingRecords } from './disagreeingRecords.ts'
import {
  configurationIntegrityError,
  isUnreadable,
  recordIntegrityError,
} from './integrityError.ts'
import { ParsedRecords } from './ParsedRecords.ts'
import { provenText } from './provenText.ts'
import { type RecordFault, RecordTables } from './RecordTables.ts'
import { readTogether } from './readTogether.ts'
import { parseRow, type RecordKind, type Row, recordTables, rowText } from './recordRows.ts'

/** Which side of a record is right, what it holds, and which side isn't. */
interface Choice {
  row: Row | null
  value: unknown
  copy: Row | null
  damaged: RecordFault['side'] | null
}

/** A restore counts or finds all other values anew, or routines can begin without them. */
const indispensableValues = /^(?:workspaceId$|preferences:)/

const noRecord: Choice = { row: null, value: null, copy: null, damaged: null }

/**
 * Reads runs and configuration values. Each row has a committed copy with a digest, so damage on one
 * side is noticed, and mended from the other; a record with two damaged sides stays fenced.
 */
export class RoutineRecords {
  #database: Database
  #statements: StatementCache
  #tables: RecordTables
  #parsed = new ParsedRecords<{ row: Row; value: unknown }>(2000)
  #isWriting = false

  constructor(database: Database) {
    this.#database = database
    this.#statements = new StatementCache(database)
    this.#tables = new RecordTables(this.#statements)
  }

  get isWriting() {
    return this.#isWriting
  }

  beginWrite() {
    this.#database.exec('DELETE FROM routine_record_changes')
    this.#isWriting = true
  }

  endWrite() {
    this.#isWriting = false
  }

  /** The row as it counts, and the run in it. Nobody may change the run. */
  readRun(id: string): { row: Row; run: RoutineOccurrence } | null {
    const { row, value } = this.#read('run', id)
    return row && { row, run: value as RoutineOccurrence }
  }

  /**
   * Those of some runs that were proven before and are committed unchanged. Comparing digests takes a
   * fraction of reading the texts again, and what has been damaged since is not what is answered.
   */
  provenRuns(ids: string[]) {
    const copies = this.#statements
      .prepare(
        `SELECT id, digest FROM routine_record_committed AS copy
          WHERE kind = 'run' AND id IN (SELECT value FROM json_each(?))
            AND revision = (SELECT revision FROM routine_record_versions
              WHERE kind = 'run' AND id = copy.id)
            AND NOT EXISTS (SELECT 1 FROM routine_record_changes WHERE kind = 'run' AND id = copy.id)
            AND NOT EXISTS (SELECT 1 FROM quarantine WHERE kind = 'run' AND id = copy.id)`,
      )
      .all(JSON.stringify(ids)) as { id: string; digest: string }[]
    return new Map(
      copies.flatMap(({ id, digest }) => {
        const known = this.#parsed.find(`${id}:${digest}`)
        return known ? [[id, { row: known.row, run: known.value as RoutineOccurrence }]] : []
      }),
    )
  }

  readConfig<Key extends keyof ConfigValues & string>(key: Key): ConfigValues[Key] | null {
    try {
      return this.#read('config', key).value as ConfigValues[Key] | null
    } catch (failure) {
      const isNeeded = /^(?:revision$|workspaceId$|generation:|preferences)/.test(key)
      throw isNeeded && isUnreadable(failure) ? configurationIntegrityError(failure) : failure
    }
  }

  /** A value as it is now, without mending anything. */
  inspectConfig<Key extends keyof ConfigValues & string>(key: Key) {
    const { value, damaged } = readTogether(this.#database, () => this.#choose('config', key))
    return { value: value as ConfigValues[Key] | null, isDamaged: damaged !== null }
  }

  /** Gives all rows that this write has changed their next version and a fresh copy. */
  commitChanges() {
    const changes = this.#all('SELECT kind, id FROM routine_record_changes')
    for (const { kind, id } of changes as { kind: RecordKind; id: string }[]) {
      const row = this.#tables.live(kind, id)
      if (row) {
        this.#check(kind, id, row)
        this.#tables.saveCopy(kind, id, this.#tables.nextVersion(kind, id), row)
      } else this.#tables.forget(kind, id)
    }
    this.#database.exec('DELETE FROM routine_record_changes')
  }

  /** Raises the revision, also while no write is open. */
  bumpRevision() {
    const isOwnWrite = !this.#isWriting
    this.#inSavepoint(() => {
      try {
        if (isOwnWrite) this.beginWrite()
        this.#setWriteScope(1)
        const revision = this.readConfig('revision')
        if (revision === null || !Number.isSafeInteger(revision + 1)) throw recordIntegrityError()
        this.#run(`UPDATE config SET payload = ? WHERE key = 'revision'`, String(revision + 1))
        if (isOwnWrite) this.commitChanges()
        this.#setWriteScope(isOwnWrite ? 0 : 1)
      } finally {
        if (isOwnWrite) this.endWrite()
      }
    })
  }

  /** Reads, and so mends, every record whose sides disagree. */
  repairDamaged() {
    for (const { kind, id } of this.#all(disagreeingRecords) as {
      kind: RecordKind
      id: string
    }[]) {
      try {
        this.#read(kind, id)
      } catch (failure) {
        if (!isUnreadable(failure)) throw failure
      }
    }
  }

  /** All rows of a snapshot, each from its right side, and what was found damaged. */
  snapshotRows() {
    const faults: RecordFault[] = []
    const rowsOf = (kind: RecordKind) => {
      const { table, key } = recordTables[kind]
      const ids = this.#all(
        `SELECT ${key} AS id FROM ${table}
          UNION SELECT id FROM routine_record_committed WHERE kind = '${kind}'`,
      ) as { id: string }[]
      return ids.flatMap(({ id }) => {
        try {
          const choice = this.#choose(kind, id)
          const fault = this.#faultOf(kind, id, choice)
          if (fault) faults.push(fault)
          return choice.row ? [choice.row] : []
        } catch (failure) {
          // One lost run must not cost all others.
          const isDispensable = kind === 'run' || !indispensableValues.test(id)
          if (isUnreadable(failure) && isDispensable) return []
          throw failure
        }
      })
    }
    return { runs: rowsOf('run'), config: rowsOf('config'), faults }
  }

  /** Forgets all copies, for rows that take the place of all others. */
  resetCopies() {
    for (const table of ['changes', 'versions', 'committed', 'faults']) {
      this.#database.exec(`DELETE FROM routine_record_${table}`)
    }
  }

  /** Has this write commit all rows, as they are. */
  captureRestored() {
    this.#database.exec(`
      INSERT OR IGNORE INTO routine_record_changes SELECT 'run', id FROM runs;
      INSERT OR IGNORE INTO routine_record_changes
        SELECT 'config', key FROM config WHERE key <> 'supervision-write-scope';`)
  }

  /** Has this write commit the rows whose copies are lost with a part of the file, if they make sense. */
  captureUncopied() {
    const rows = this.#all(`
      SELECT 'run' AS kind, id FROM runs UNION ALL SELECT 'config', key FROM config
        WHERE key <> 'supervision-write-scope'
      EXCEPT SELECT kind, id FROM routine_record_committed`) as { kind: RecordKind; id: string }[]
    for (const { kind, id } of rows) {
      try {
        parseRow(kind, id, this.#tables.live(kind, id)!)
      } catch {
        continue
      }
      this.#run('INSERT OR IGNORE INTO routine_record_changes VALUES (?, ?)', kind, id)
    }
  }

  #read(kind: RecordKind, id: string) {
    return readTogether(this.#database, () => this.#readAndMend(kind, id))
  }

  #readAndMend(kind: RecordKind, id: string): Choice {
    let choice: Choice
    try {
      choice = this.#choose(kind, id)
    } catch (failure) {
      if (isUnreadable(failure) && !this.#isChanged(kind, id)) this.#fence(kind, id)
      throw failure
    }
    const fault = this.#faultOf(kind, id, choice)
    if (fault) this.#inSavepoint(() => this.#repair(fault, choice))
    if (this.#tables.isQuarantined(kind, id)) this.#tables.leaveQuarantine(kind, id)
    return choice
  }

  #choose(kind: RecordKind, id: string): Choice {
    const live = this.#tables.live(kind, id)
    if (this.#isChanged(kind, id)) {
      return live ? { ...noRecord, row: live, value: this.#check(kind, id, live) } : noRecord
    }
    const copy = this.#tables.copy(kind, id)
    const version = this.#tables.version(kind, id)
    if (!live && !copy && version === undefined) return noRecord
    const { table, key } = recordTables[kind]
    if (!live) assertAbsent(this.#database, table, { [key]: id })
    if (!copy) assertAbsent(this.#database, 'routine_record_committed', { kind, id })
    if (version === undefined) assertAbsent(this.#database, 'routine_record_versions', { kind, id })
    try {
      return copy || version !== undefined
        ? this.#compare(kind, id, live, copy, version)
        : this.#acceptFirstValue(kind, id, live!)
    } catch (failure) {
      throw recordIntegrityError(failure)
    }
  }

  #compare(
    kind: RecordKind,
    id: string,
    live: Row | null,
    copy: Row | null,
    version: unknown,
  ): Choice {
    if (!copy || !Number.isSafeInteger(version) || copy.revision !== version) {
      throw new TypeError('The copy is not of the committed version.')
    }
    const { record, digest } = copy as { record: string; digest: string }
    const liveText = live && rowText(kind, live)
    if (sha256Hex(record) !== digest) {
      const isLiveProven = live && provenText(liveText, record, digest) === liveText
      if (!isLiveProven) throw new TypeError('Both sides are damaged.')
      return { row: live, value: parseRow(kind, id, live), copy, damaged: 'committed' }
    }
    const { row, value } = this.#parsed.get(`${id}:${digest}`, () => {
      const row = JSON.parse(record)
      return { row, value: parseRow(kind, id, row) }
    })
    if (liveText !== record) {
      if (live && isAhead(kind, id, live, row)) throw new TypeError('The copy is older.')
      return { row, value, copy, damaged: 'primary' }
    }
    const isIndexedWrongly =
      kind === 'run' && indexedRunColumns.some((name) => copy[name] !== row[name])
    return { row, value, copy, damaged: isIndexedWrongly ? 'committed' : null }
  }

  /** Only what a new database holds has no copy yet. */
  #acceptFirstValue(kind: RecordKind, id: string, row: Row): Choice {
    const isFirst = id === 'supervision-write-scope' || (id === 'revision' && row.payload === '0')
    if (kind !== 'config' || !isFirst) throw new TypeError('The record was never committed.')
    return { ...noRecord, row, value: parseRow(kind, id, row) }
  }

  #check(kind: RecordKind, id: string, row: Row) {
    try {
      return parseRow(kind, id, row)
    } catch (failure) {
      throw recordIntegrityError(failure)
    }
  }

  #faultOf(kind: RecordKind, id: string, { copy, damaged }: Choice): RecordFault | null {
    if (!copy || !damaged) return null
    const record = JSON.stringify(damaged === 'primary' ? this.#tables.live(kind, id) : copy)
    return { kind, id, revision: Number(copy.revision), side: damaged, record }
  }

  #repair(fault: RecordFault, { row, copy }: Choice) {
    const { kind, id, side } = fault
    this.#tables.saveFault(fault)
    if (side === 'committed') return this.#tables.saveCopy(kind, id, Number(copy!.revision), row!)
    this.#tables.saveLive(kind, row!)
  }

  /** Keeps both sides as they were found, and the record out of all lists. */
  #fence(kind: RecordKind, id: string) {
    const live = this.#tables.live(kind, id)
    const copy = this.#tables.copy(kind, id)
    const version = this.#tables.version(kind, id)
    const revision = Number.isSafeInteger(version) ? Number(version) : -1
    this.#inSavepoint(() => {
      this.#tables.saveFault({ kind, id, revision, side: 'primary', record: JSON.stringify(live) })
      if (copy) {
        this.#tables.saveFault({
          kind,
          id,
          revision,
          side: 'committed',
          record: JSON.stringify(copy),
        })
      }
      this.#tables.quarantine(kind, id)
    })
  }

  #isChanged(kind: RecordKind, id: string) {
    return this.#isWriting && this.#tables.isChanged(kind, id)
  }

  #setWriteScope(scope: 0 | 1) {
    const sql = `UPDATE config SET payload = ? WHERE key = 'supervision-write-scope'`
    this.#run(sql, String(scope))
  }

  #inSavepoint(body: () => void) {
    this.#database.exec('SAVEPOINT routine_records')
    try {
      body()
    } catch (failure) {
      if (this.#database.inTransaction) this.#database.exec('ROLLBACK TO routine_records')
      throw failure
    } finally {
      if (this.#database.inTransaction) this.#database.exec('RELEASE routine_records')
    }
  }

  #all(sql: string) {
    return this.#database.prepare(sql).all()
  }

  #run(sql: string, ...parameters: unknown[]) {
    this.#statements.prepare(sql).run(...parameters)
  }
}

/** Whether the live side holds a later count than its copy, which a fault would hardly write. */
function isAhead(kind: RecordKind, id: string, live: Row, saved: Row) {
  if (kind === 'config' && id !== 'revision' && !id.startsWith('generation:')) return false
  const count = ({ payload }: Row) => {
    const value = parseJson(String(payload))
    return kind === 'config' ? value : (asMap(value)?.generation ?? 0)
  }
  const [liveCount, savedCount] = [count(live), count(saved)]
  return isCount(liveCount) && isCount(savedCount) && liveCount > savedCount
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0
}
