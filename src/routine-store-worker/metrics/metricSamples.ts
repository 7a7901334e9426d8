/*
 * Keeps routine measurements in SQLite and reads them back, telling rows that can be proven from
 * those that can't. On the way in, an availability sample is split: its runnable routines and
 * excluded scopes go to a shared row whose id is their hash, and the sample keeps that id. On the
 * way out, the parts are joined again and the whole is validated, so a sample that has lost its
 * eligibility is counted as unverifiable and not reported. Writing opens no transaction here and
 * relies on the caller's.
 */
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import {
  maximumIntervalMs,
  type OperatingMetricSample,
  operatingMetricSampleSchema,
  type ReliabilityQuery,
} from '../../shared/node/routineStore/operatingMetrics.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import {
  acceptEvidence,
  type EvidenceTable,
  evidenceRow,
  saveEvidence,
} from '../database/evidence.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import type { Row } from '../database/recordRows.ts'

/** What many availability samples have in common; it is kept once, and they carry its id. */
const eligibilitySchema = z.object({
  workspaceId: z.string(),
  runnable: z.array(z.string()),
  excludedScopes: z.array(z.string()),
})
type Eligibility = z.infer<typeof eligibilitySchema>

const unavailable = 'A routine measurement could not be verified.'

const eligibilities: EvidenceTable<Eligibility> = {
  name: 'routine_metric_eligibility',
  schema: eligibilitySchema,
  // The id is a hash of the content, so equal eligibilities of a workspace share one row. Key
  // order is part of the hash: `splitEligibility` builds the object in one fixed order, and
  // another order would give the same content a second id.
  columnsOf: (one) => ({ id: sha256Hex(JSON.stringify(one)), workspace: one.workspaceId }),
  unavailable,
}

/** A sample as it is kept: whole, or with the id of its eligibility. */
const storedSampleSchema = z.looseObject({
  id: z.string(),
  workspaceId: z.string(),
  kind: z.string(),
  at: z.string(),
  scope: z.string().optional(),
  eligibility: z.string().optional(),
})
type StoredSample = z.infer<typeof storedSampleSchema>

const storedSamples: EvidenceTable<StoredSample> = {
  name: 'routine_operating_metrics',
  schema: storedSampleSchema,
  // `time` is the end of a measured interval in milliseconds; range queries and pruning compare
  // it. A sample without a scope gets an empty text in its column.
  columnsOf: ({ id, workspaceId, kind, at, scope = '' }) => ({
    id,
    workspace: workspaceId,
    kind,
    time: Date.parse(at),
    scope,
  }),
  unavailable,
}

/** Saves measurements, inside a write; one that is sent again is passed over. */
export function writeSamples(database: RoutineDatabase, samples: OperatingMetricSample[]) {
  const digestOf = database.sql
    .prepare('SELECT digest FROM routine_operating_metrics WHERE id = ?')
    .pluck()
  for (const sample of samples) {
    const stored = splitEligibility(database, sample)
    saveEvidence(database, storedSamples, stored, 'ON CONFLICT DO NOTHING')
    // An ignored insert raises no error, so the digest of the row that is now in the table is
    // compared. A repeat of the same sample matches, while a known id with other content is
    // refused.
    if (digestOf.get(sample.id) !== evidenceRow(storedSamples, stored).digest) {
      throw new ProductError('conflict', 'A measurement identity was already used.')
    }
  }
}

/** The measurements that tell of a time, the oldest first, and how many can't be proven. */
export function readSamples(
  database: RoutineDatabase,
  { workspaceId, from, to }: ReliabilityQuery,
) {
  const rows = database.sql
    .prepare(
      `SELECT * FROM routine_operating_metrics
        WHERE workspace = ? AND time BETWEEN ? AND ? ORDER BY time, id`,
    )
    // An interval that has begun in time may end later.
    .iterate(workspaceId, Date.parse(from), Date.parse(to) + maximumIntervalMs)
  const eligibilityOf = eligibilityReader(database, workspaceId)
  const samples: OperatingMetricSample[] = []
  let unverifiable = 0
  for (const row of rows as IterableIterator<Row>) {
    const sample = acceptSample(row, eligibilityOf)
    if (sample) samples.push(sample)
    else unverifiable++
  }
  return { samples, unverifiable }
}

function splitEligibility(database: RoutineDatabase, sample: OperatingMetricSample): StoredSample {
  if (sample.kind !== 'availability') return sample
  const { runnable, excludedScopes, ...rest } = sample
  const eligibility = { workspaceId: sample.workspaceId, runnable, excludedScopes }
  saveEvidence(database, eligibilities, eligibility, 'ON CONFLICT DO NOTHING')
  return { ...rest, eligibility: String(eligibilities.columnsOf(eligibility).id) }
}

function acceptSample(row: Row, eligibilityOf: (id: string) => Eligibility | undefined) {
  // A row that isn't accepted becomes an empty object, which the schema below refuses, so both
  // kinds of damage end as `undefined`.
  const { eligibility, ...sample } = acceptEvidence(storedSamples, row) ?? {}
  const whole = eligibility === undefined ? sample : { ...sample, ...eligibilityOf(eligibility) }
  return operatingMetricSampleSchema.safeParse(whole).data
}

function eligibilityReader(database: RoutineDatabase, workspaceId: string) {
  const find = database.sql.prepare(
    'SELECT * FROM routine_metric_eligibility WHERE id = ? AND workspace = ?',
  )
  const found = new Map<string, Eligibility | undefined>()
  return (id: string) => {
    // This asks for the key and not for the value, because an id without a usable row is
    // remembered as `undefined` and need not be looked up again.
    if (!found.has(id)) {
      const row = find.get(id, workspaceId) as Row | undefined
      found.set(id, row && acceptEvidence(eligibilities, row))
    }
    return found.get(id)
  }
}
