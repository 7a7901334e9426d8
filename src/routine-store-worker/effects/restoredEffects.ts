import type { Database } from 'better-sqlite3'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { acceptEvidence, type EvidenceTable, evidenceRow } from '../database/evidence.ts'
import type { Row } from '../database/recordRows.ts'
import { effectIntents } from './effectIntents.ts'
import { effectRollbacks } from './effectRollbacks.ts'
import { isEvidenceOf } from './isEvidenceOf.ts'

type Works = ReadonlyMap<string, WorkRecord>
/** The ids of works of which nothing can be proven. */
type Fenced = ReadonlySet<unknown>

/**
 * The recorded effects of a snapshot, by their tables, with the works of the snapshot as they were
 * proven. What can't be proven is taken over as it is, and refused when it is read. A work that has lost
 * one still counts it, so that its effects are refused as well: neither costs all else that was saved.
 */
export function restoredEffects(snapshot: Database, works: Works, fencedWorks: Fenced = new Set()) {
  return {
    effect_intents: restored(snapshot, effectIntents, works, fencedWorks),
    effect_rollbacks: restored(snapshot, effectRollbacks, works, fencedWorks),
  }
}

function* restored<Evidence extends Parameters<typeof isEvidenceOf>[1]>(
  snapshot: Database,
  table: EvidenceTable<Evidence>,
  works: Works,
  fencedWorks: Fenced,
): Generator<Row> {
  for (const row of snapshot.prepare(`SELECT * FROM ${table.name}`).iterate() as Iterable<Row>) {
    const evidence = fencedWorks.has(row.work_id) ? undefined : acceptEvidence(table, row)
    const work = evidence && works.get(evidence.workId)
    // Nobody can ask for the effects of a work that is gone.
    if (evidence && !work) continue
    const isProven = work && isEvidenceOf(work, evidence)
    yield isProven ? { ...row, ...evidenceRow(table, evidence) } : row
  }
}
