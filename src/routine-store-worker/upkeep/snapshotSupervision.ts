import type { Database } from 'better-sqlite3'
import type {
  SupervisionKind,
  SupervisionRecords,
} from '../../shared/node/routineStore/supervisionCommit.ts'
import { provenText } from '../database/provenText.ts'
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
    // A changed letter; the other side still has the record under its own kind.
    if (!Object.hasOwn(records, kind)) continue
    const text = copyPayload === null ? payload : provenText(copyPayload, payload, digest)
    const proven = text ?? payload
    const record = acceptSupervisionRow(kind, id, { revision, payload: proven })
    const isOfCopy = copyPayload === null || row.copyRevision === revision
    const isProven = text !== undefined && record !== null && isOfCopy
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
