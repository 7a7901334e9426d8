/*
 * Loads a snapshot for a restore and refuses it if its owner or its proof chains are wrong. Runs,
 * config and supervision are read into maps at once, because the checks and the restored effects
 * and proofs look things up in them. The other tables stay lazy and pass through the reader's
 * guard, so damage met while they are consumed is still reported as a damaged snapshot. The reader
 * must therefore stay open until they have been read.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { parseJson } from '../../shared/parseJson.ts'
import {
  type RoutineOccurrence,
  routineOccurrenceSchema,
} from '../../shared/records/routineOccurrence.ts'
import { issueRetirementSchema } from '../../shared/records/routineStorage.ts'
import { type ConfigValues, parseConfigValue } from '../database/configValues.ts'
import { RoutineRecords } from '../database/RoutineRecords.ts'
import type { Row } from '../database/recordRows.ts'
import { restoredEffects } from '../effects/restoredEffects.ts'
import { restoredProofs } from '../proofs/restoredProofs.ts'
import { assertProofChains } from './assertProofChains.ts'
import type { SnapshotReader } from './SnapshotReader.ts'
import { snapshotSupervision } from './snapshotSupervision.ts'

/** The records of a snapshot, proven as thoroughly as the store proves its own. */
export class SnapshotRecords {
  readonly runs: Map<string, Row>
  readonly config: Map<string, Row>
  readonly works: ReadonlyMap<string, WorkRecord>
  readonly supervision: ReturnType<typeof snapshotSupervision>
  /** The works of which nothing can be proven. */
  readonly fencedWorks: ReadonlySet<unknown>
  /** The rows of all other tables. Some are only proven while they are read. */
  readonly tables: Record<string, Iterable<Row>>
  #parsed = new Map<string, RoutineOccurrence>()
  #links: Set<string>

  constructor(reader: SnapshotReader, workspaceId: string | undefined) {
    // This comes first because a repair closes the connection and opens another; rows being read
    // from the old one would be cut off.
    reader.check()
    const { runs, config, faults } = reader.read((snapshot) =>
      new RoutineRecords(snapshot).snapshotRows(),
    )
    this.runs = new Map(runs.map((row) => [String(row.id), row]))
    this.config = new Map(config.map((row) => [String(row.key), row]))
    this.supervision = reader.read(snapshotSupervision)
    this.works = new Map(this.supervision.work.map((work) => [work.id, work]))
    const { fenced } = this.supervision
    this.fencedWorks = new Set(fenced.flatMap(({ kind, id }) => (kind === 'work' ? [id] : [])))
    // Read in full, as `isLinked` may be asked in any order. The table is opened a second time
    // below for the restore itself.
    this.#links = new Set(
      Array.from(reader.table('work_links'), (row) => linkKey(row.occurrence_id, row.work_id)),
    )
    this.#assertOwner(workspaceId)
    // `assertProofChains` gets this object while it is still being built: it uses `runs`, `run`
    // and `works`, which must be set by now, but not `tables`.
    reader.read((snapshot) => assertProofChains(snapshot, this))

    const owner = workspaceId ?? this.value('workspaceId')
    const guarded = (rows: Record<string, Iterable<object>>) =>
      Object.fromEntries(Object.entries(rows).map(([name, one]) => [name, reader.guard(() => one)]))
    // Each entry is a generator and can be gone through only once; a second loop would find
    // nothing.
    this.tables = {
      settlements: reader.table('settlements'),
      work_links: reader.table('work_links'),
      quarantine: joined(reader.table('quarantine'), fenced),
      issue_retirements: soundRetirements(reader.table('issue_retirements')),
      routine_record_faults: joined(reader.table('routine_record_faults'), faults),
      supervision_faults: joined(reader.table('supervision_faults'), this.supervision.faults),
      ...reader.read((snapshot) => ({
        ...guarded(restoredEffects(snapshot, this.works, this.fencedWorks)),
        ...guarded(restoredProofs(snapshot, this.works, workspaceId)),
      })),
      review_checkpoints: reader.table('review_checkpoints'),
      routine_operating_metrics: ownMeasurements(reader.table('routine_operating_metrics'), owner),
      routine_metric_eligibility: ownMeasurements(
        reader.table('routine_metric_eligibility'),
        owner,
      ),
    }
  }

  value<Key extends keyof ConfigValues & string>(key: Key): ConfigValues[Key] | undefined {
    const row = this.config.get(key)
    return row && (parseConfigValue(key, String(row.payload)) as ConfigValues[Key])
  }

  /**
   * Parses a run when it is first asked for and keeps the result, as several checks may want the
   * same one. An unknown id gives undefined, while a payload that doesn't fit the schema throws.
   */
  run(id: unknown) {
    const row = this.runs.get(String(id))
    if (!row) return undefined
    const known = this.#parsed.get(String(id))
    const run = known ?? routineOccurrenceSchema.parse(JSON.parse(String(row.payload)))
    this.#parsed.set(String(id), run)
    return run
  }

  isLinked({ occurrenceId }: RoutineOccurrence, workId: string) {
    return this.#links.has(linkKey(occurrenceId, workId))
  }

  #assertOwner(workspaceId: string | undefined) {
    const saved = this.value('workspaceId')
    // A snapshot from before the first run belongs to nobody yet.
    const owner = workspaceId ?? saved
    const { work, episode, incident } = this.supervision
    // Without a given workspace the saved one is the measure. If there is neither, only a snapshot
    // with no runs and no supervision records passes: a single run of 'workspace-1' would differ
    // from undefined and be refused.
    const owners = [
      ...(saved === undefined ? [] : [saved]),
      ...Array.from(this.runs.values(), ({ workspace }) => workspace),
      ...[...work, ...episode, ...incident].map((record) => record.workspaceId),
    ]
    if (owners.every((one) => one === owner)) return
    throw new ProductError('validation-failed', 'Routine snapshot belongs to another workspace.')
  }
}

/**
 * JSON keeps the two ids apart whatever they contain: 'a:b' with 'c' and 'a' with 'b:c' would be
 * the same text if merely joined by a colon.
 */
function linkKey(occurrenceId: unknown, workId: unknown) {
  return JSON.stringify([occurrenceId, workId])
}

/**
 * Rows from the file come first, then those found while it was read.
 */
function* joined(rows: Iterable<Row>, added: Iterable<object>) {
  yield* rows
  yield* added as Iterable<Row>
}

/** Without a garbled one an old notice returns, which does less harm than nothing restored. */
function* soundRetirements(rows: Iterable<Row>) {
  for (const row of rows) {
    if (issueRetirementSchema.safeParse(parseJson(String(row.payload))).success) yield row
  }
}

/** One with a garbled owner is of no use, and must not cost all else. */
function* ownMeasurements(rows: Iterable<Row>, owner: string | undefined) {
  for (const row of rows) if (row.workspace === owner) yield row
}
