/*
 * Keeps each supervised record in two tables, a live row and a committed copy with a digest, and
 * settles on every read which of them to believe. A single read runs its proof inside one
 * transaction, mends the side that is provably damaged and repeats when the copy had to be
 * rewritten. Bulk reads first take the records whose sides agree in one query and send only the
 * rest through that proof. What can't be proven is put in quarantine and reported as an error,
 * which bulk reads turn into a gap.
 */
import { type Database, SqliteError } from 'better-sqlite3'
import { chunksOf } from '../../shared/chunksOf.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type {
  SupervisionKind,
  SupervisionRecords,
} from '../../shared/node/routineStore/supervisionCommit.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { StatementCache } from '../../shared/node/storage/StatementCache.ts'
import { dependencyIncidentSchema } from '../../shared/node/supervision/dependencyIncident.ts'
import { recoveryEpisodeSchema } from '../../shared/node/supervision/recoveryEpisode.ts'
import { hasEnded, workRecordSchema } from '../../shared/node/supervision/workRecord.ts'
import { assertAbsent } from './assertAbsent.ts'
import { isUnreadable } from './integrityError.ts'
import { provenText } from './provenText.ts'
import { readTogether } from './readTogether.ts'

const schemas = {
  work: workRecordSchema,
  episode: recoveryEpisodeSchema,
  incident: dependencyIncidentSchema,
}

interface Row {
  revision: number
  payload: string
}
/**
 * The digest is the SHA-256 of the payload alone, so a wrong revision is noticed only by comparing
 * it with the live row and with the record inside the payload.
 */
type CommittedRow = Row & { digest: string }

/**
 * A mended copy costs one extra attempt: the first rewrites it and the second normally proves the
 * pair.
 */
const maximumAttempts = 3
const batchSize = 128

/**
 * Reads the records of supervised work. As with runs, a committed copy vouches for each: the triggers
 * of the database write it with every change that is made inside a write.
 */
export class SupervisionStore {
  #database: Database
  #changed: () => void
  #statements: StatementCache

  /** `changed` is called whenever a read has mended a record. */
  constructor(database: Database, changed: () => void) {
    this.#database = database
    this.#changed = changed
    this.#statements = new StatementCache(database)
  }

  /** Opens or closes the scope in which changes are the store's own. */
  setWriteScope(isOpen: boolean) {
    // SQLite counts a matched row as changed even when its value stays the same, so zero changes
    // means that the row itself is missing.
    const { changes } = this.#database
      .prepare(`UPDATE config SET payload = ? WHERE key = 'supervision-write-scope'`)
      .run(isOpen ? '1' : '0')
    // Nothing would vouch for what is written now, and the next read would take it back.
    if (!changes) throw new SqliteError('The write scope is missing.', 'SQLITE_CORRUPT_INDEX')
  }

  read<Kind extends SupervisionKind>(kind: Kind, id: string): SupervisionRecords[Kind] | null {
    // An unknown kind counts as an absent record. Asking for own keys keeps inherited names such
    // as "constructor" from passing as kinds.
    if (!Object.hasOwn(schemas, kind)) return null
    for (let attempt = 0; attempt < maximumAttempts; attempt++) {
      // Both sides must come from one state of the database. The transaction is committed even
      // when the proof throws, so the quarantine entry outlives the error.
      const answer = readTogether(this.#database, () => this.#prove(kind, id))
      if (answer !== 'again') return answer
    }
    throw new ProductError('conflict', 'Routine state changed during readback.')
  }

  /** The records that can be proven, in the order of the ids. */
  readMany<Kind extends SupervisionKind>(kind: Kind, ids: string[]): SupervisionRecords[Kind][] {
    const records: SupervisionRecords[Kind][] = []
    // 300 ids take three queries, of 128, 128 and 44 ids.
    for (const batch of chunksOf(ids, batchSize)) {
      const sound = this.#readSound(kind, batch)
      for (const id of batch) {
        // Ids without a sound pair are read one by one, which may mend them. Absent and unreadable
        // ones are left out, and an id given twice yields its record twice.
        const record = sound.get(id) ?? this.#readOrSkip(kind, id)
        if (record) records.push(record)
      }
    }
    return records
  }

  /** Writes a record as it is; only inside a write. */
  save<Kind extends SupervisionKind>(kind: Kind, record: SupervisionRecords[Kind]) {
    // Parsing comes first, so an invalid record throws before anything is deleted or written.
    const parsed = schemas[kind].parse(record)
    const { id, revision } = parsed
    if (kind === 'work' && hasEnded(parsed as SupervisionRecords['work'])) this.#dropStages(id)
    const payload = JSON.stringify(parsed)
    const update = 'UPDATE supervision SET revision = ?, payload = ? WHERE kind = ? AND id = ?'
    // No changed row means that the record is new, and only then is it inserted.
    if (this.#statements.prepare(update).run(revision, payload, kind, id).changes) return
    this.#statements
      .prepare('INSERT INTO supervision VALUES (?, ?, ?, ?)')
      .run(kind, id, revision, payload)
  }

  /** Nobody may read the stages of a work that has ended, and each capture leaves a day's mail there. */
  #dropStages(workId: string) {
    for (const table of ['stage_snapshots', 'stage_snapshot_removals'])
      this.#statements.prepare(`DELETE FROM ${table} WHERE work_id = ?`).run(workId)
  }

  /** The revision of a record's live row, which is what a caller's guard is compared with. */
  revisionOf(kind: SupervisionKind, id: string) {
    // The payload isn't checked here, so a record that can't be proven still has a revision.
    return this.#live(kind, id)?.revision ?? null
  }

  /** Reads, and so mends, every record whose sides disagree. */
  repairDamaged() {
    // `IS NOT` also treats a missing copy as a difference, where `!=` would yield null and pass
    // over it. The second half of the union finds copies that have lost their live row.
    const rows = this.#database
      .prepare(
        `SELECT kind, id FROM supervision AS live LEFT JOIN supervision_committed AS copy
            USING (kind, id)
          WHERE copy.payload IS NOT live.payload OR copy.revision IS NOT live.revision
            OR routine_state_digest(copy.payload) IS NOT copy.digest
        UNION SELECT kind, id FROM supervision_committed AS copy WHERE NOT EXISTS
          (SELECT 1 FROM supervision WHERE kind = copy.kind AND id = copy.id)`,
      )
      .all() as { kind: SupervisionKind; id: string }[]
    for (const kind of Object.keys(schemas) as SupervisionKind[]) {
      // The records themselves are not needed. Going through the bulk read keeps one unreadable
      // record from stopping the repair of the others, while a damaged index still ends it.
      this.readMany(
        kind,
        rows.filter((row) => row.kind === kind).map(({ id }) => id),
      )
    }
  }

  /**
   * Expects to run inside one transaction. It returns the record, null when neither side exists,
   * or "again" after rewriting the copy; it throws when the sides can't be reconciled.
   */
  #prove<Kind extends SupervisionKind>(
    kind: Kind,
    id: string,
  ): SupervisionRecords[Kind] | null | 'again' {
    const live = this.#live(kind, id)
    const copy = this.#committed(kind, id)
    // True when exactly one side was found. The missing one may merely be lost to its index, so
    // its table is scanned without the index before anything is restored or fenced.
    if (!live !== !copy) {
      assertAbsent(this.#database, live ? 'supervision_committed' : 'supervision', { kind, id })
    }
    // From here on an intact copy outranks the live row, and `saved` stays null unless the copy
    // also parses as this very record.
    const isIntact = copy !== undefined && sha256Hex(copy.payload) === copy.digest
    const saved = isIntact ? acceptSupervisionRow(kind, id, copy) : null

    if (!live) {
      if (!copy) return null
      if (!saved) throw this.#fenced(kind, id, copy)
      this.#database
        .prepare('INSERT OR IGNORE INTO supervision VALUES (?, ?, ?, ?)')
        .run(kind, id, copy.revision, copy.payload)
      this.#changed()
      return saved
    }
    // The copy is damaged, yet the live text can still prove itself: by having the stored digest,
    // or by equalling the copy when only the digest is wrong. With differing revisions neither
    // side is believed.
    if (copy && !isIntact && copy.revision === live.revision) {
      const isLiveProven = provenText(live.payload, copy.payload, copy.digest) === live.payload
      if (isLiveProven && acceptSupervisionRow(kind, id, live)) {
        // Must precede the update, which overwrites the damaged text; this keeps it among the
        // faults.
        this.#quarantine(kind, id, copy)
        this.#database
          .prepare(
            'UPDATE supervision_committed SET payload = ?, digest = ? WHERE kind = ? AND id = ?',
          )
          .run(live.payload, sha256Hex(live.payload), kind, id)
        this.#changed()
        // The next attempt reads the rewritten pair afresh and, finding it sound, lifts the
        // quarantine.
        return 'again'
      }
    }
    // Without a copy the live row stands alone and need only parse and match its id and revision.
    const record = copy ? saved : acceptSupervisionRow(kind, id, live)
    if (!record || (copy && copy.revision !== live.revision)) throw this.#fenced(kind, id, live)
    // Both sides have the same revision here and the copy is intact. If both say 5 but the texts
    // differ, the copy's text wins, even when the live one would parse.
    if (copy && copy.payload !== live.payload) {
      this.#quarantine(kind, id, live)
      this.#database
        .prepare('UPDATE supervision SET payload = ? WHERE kind = ? AND id = ?')
        .run(copy.payload, kind, id)
      this.#leaveQuarantine(kind, id)
      this.#changed()
      return record
    }
    // Asking first keeps an ordinary read free of writes, and so of SQLite's write lock.
    if (this.#isQuarantined(kind, id)) this.#leaveQuarantine(kind, id)
    return record
  }

  /** Those whose sides plainly agree, in one query. */
  #readSound<Kind extends SupervisionKind>(kind: Kind, ids: string[]) {
    // The ids travel as one JSON array, so a single cached statement serves batches of any size.
    // Quarantined records are excluded because only the full proof can release them.
    const rows = this.#statements
      .prepare(
        `SELECT live.id, live.revision, live.payload, copy.digest
          FROM supervision AS live JOIN supervision_committed AS copy USING (kind, id)
          WHERE kind = ? AND live.id IN (SELECT value FROM json_each(?))
            AND copy.revision = live.revision AND copy.payload = live.payload
            AND NOT EXISTS (SELECT 1 FROM quarantine
              WHERE quarantine.kind = live.kind AND quarantine.id = live.id)`,
      )
      .all(kind, JSON.stringify(ids)) as (CommittedRow & { id: string })[]
    return new Map(
      rows.flatMap((row) => {
        // The query has shown that the two texts are equal, so hashing one of them checks both.
        const isIntact = sha256Hex(row.payload) === row.digest
        const record = isIntact && acceptSupervisionRow(kind, row.id, row)
        return record ? [[row.id, record]] : []
      }),
    )
  }

  #readOrSkip<Kind extends SupervisionKind>(kind: Kind, id: string) {
    try {
      return this.read(kind, id)
    } catch (failure) {
      // Other failures, such as a damaged index, concern more than this record and are passed on.
      if (isUnreadable(failure)) return null
      throw failure
    }
  }

  #live(kind: SupervisionKind, id: string) {
    return this.#statements
      .prepare('SELECT revision, payload FROM supervision WHERE kind = ? AND id = ?')
      .get(kind, id) as Row | undefined
  }

  #committed(kind: SupervisionKind, id: string) {
    return this.#statements
      .prepare(
        'SELECT revision, payload, digest FROM supervision_committed WHERE kind = ? AND id = ?',
      )
      .get(kind, id) as CommittedRow | undefined
  }

  #isQuarantined(kind: SupervisionKind, id: string) {
    const sql = 'SELECT 1 FROM quarantine WHERE kind = ? AND id = ?'
    return this.#statements.prepare(sql).get(kind, id) !== undefined
  }

  #leaveQuarantine(kind: SupervisionKind, id: string) {
    // Only the fence is lifted; the damaged text stays in `supervision_faults`.
    this.#database.prepare('DELETE FROM quarantine WHERE kind = ? AND id = ?').run(kind, id)
  }

  /**
   * Returns the error rather than throwing it, so that the `throw` stands at the caller and
   * TypeScript knows the code ends there.
   */
  #fenced(kind: SupervisionKind, id: string, row: Row) {
    this.#quarantine(kind, id, row)
    return new ProductError('uncertain-outcome', 'A routine state record needs integrity recovery.')
  }

  #quarantine(kind: SupervisionKind, id: string, { revision, payload }: Row) {
    // A record that stays damaged is fenced on every read, so rows that are already there must not
    // make this fail.
    this.#database
      .prepare('INSERT OR IGNORE INTO supervision_faults VALUES (?, ?, ?, ?)')
      .run(kind, id, revision, payload)
    this.#database.prepare('INSERT OR IGNORE INTO quarantine VALUES (?, ?)').run(kind, id)
  }
}

/** The record of a row; nothing when the row holds another one, or none. */
export function acceptSupervisionRow<Kind extends SupervisionKind>(
  kind: Kind,
  id: string,
  { revision, payload }: Row,
): SupervisionRecords[Kind] | null {
  try {
    const record = schemas[kind].parse(JSON.parse(payload))
    // A payload that says revision 3 in a row with revision 4 is refused, though it parses.
    const isOfRow = record.id === id && record.revision === revision
    return isOfRow ? (record as SupervisionRecords[Kind]) : null
  } catch {
    return null
  }
}
