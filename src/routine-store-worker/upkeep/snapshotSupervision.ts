import type { Database } from 'better-sqlite3'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type {
  SupervisionKind,
  SupervisionRecords,
} from '../../shared/node/routineStore/supervisionCommit.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { Row } from '../database/recordRows.ts'
import { acceptSupervisionRow } from '../database/SupervisionStore.ts'

interface SupervisionRow {
  kind: SupervisionKind
  id: string
  revision: number
  payload: string
  copyRevision: number | null
  copyPayload: string | null
  digest: string | null
}

/**
 * The records of supervised work in a snapshot, each proven, and the rows that were damaged. Those of
 * which nothing can be proven are `fenced`: they must not keep the others from being restored.
 */
export function snapshotSupervision(snapshot: Database) {
  const records: { [Kind in SupervisionKind]: SupervisionRecords[Kind][] } = {
    work: [],
    episode: [],
    incident: [],
  }
  const faults: Row[] = []
  const fenced: Row[] = []
  for (const row of rowsOf(snapshot)) {
    const { kind, id, revision, payload, copyPayload, digest } = row
    if (!Object.hasOwn(records, kind)) {
      // A changed letter; the copy still has the record under its own kind.
      if (copyPayload === null) continue
      throw new ProductError('uncertain-outcome', 'A routine snapshot record has an invalid kind.')
    }
    const isCopyIntact = copyPayload !== null && sha256Hex(copyPayload) === digest
    const proven = isCopyIntact ? copyPayload : payload
    const record = acceptSupervisionRow(kind, id, { revision, payload: proven })
    const isOfCopy =
      copyPayload === null || (row.copyRevision === revision && sha256Hex(proven) === digest)
    const isProven = record !== null && isOfCopy
    if (!isProven || proven !== payload) faults.push({ kind, id, revision, payload })
    if (isProven) records[kind].push(record as never)
    else fenced.push({ kind, id, revision, payload })
  }
  return { ...records, faults, fenced }
}

function rowsOf(snapshot: Database) {
  const copies = `copy.revision AS copyRevision, copy.payload AS copyPayload, copy.digest`
  return snapshot
    .prepare(
      `SELECT live.kind, live.id, live.revision, live.payload, ${copies}
          FROM supervision AS live LEFT JOIN supervision_committed AS copy USING (kind, id)
        UNION ALL SELECT copy.kind, copy.id, copy.revision, copy.payload, ${copies}
          FROM supervision_committed AS copy WHERE NOT EXISTS (
            SELECT 1 FROM supervision WHERE kind = copy.kind AND id = copy.id)`,
    )
    .iterate() as IterableIterator<SupervisionRow>
}
