import type { Database } from 'better-sqlite3'
import { countEffect } from '../../shared/node/supervision/applyWriteIntent.ts'
import type { EffectIntent, EffectSummary } from '../../shared/node/supervision/workEffects.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import {
  acceptEvidence,
  type EvidenceTable,
  evidenceRow,
  evidenceUnavailable,
} from '../database/evidence.ts'
import type { Row } from '../database/recordRows.ts'
import { effectIntents } from './effectIntents.ts'
import { effectRollbacks } from './effectRollbacks.ts'
import { isEvidenceOf } from './isEvidenceOf.ts'

type Works = ReadonlyMap<string, WorkRecord>
/** The ids of works of which nothing can be proven. */
type Fenced = ReadonlySet<unknown>

/**
 * The recorded effects of a snapshot, by their tables, with the works of the snapshot as they were
 * proven. Throws while they are read when one is missing: a work that has lost count of its effects could
 * never be undone. Damaged ones, and those of a damaged work, are taken over as they are.
 */
export function restoredEffects(snapshot: Database, works: Works, fencedWorks: Fenced = new Set()) {
  return {
    effect_intents: restoreIntents(snapshot, works, fencedWorks),
    effect_rollbacks: restoreRollbacks(snapshot, works, fencedWorks),
  }
}

function* restoreRollbacks(snapshot: Database, works: Works, fencedWorks: Fenced): Generator<Row> {
  for (const row of rowsOf(snapshot, effectRollbacks.name)) {
    yield restored(effectRollbacks, row, works, fencedWorks)?.row ?? row
  }
}

function* restoreIntents(snapshot: Database, works: Works, fencedWorks: Fenced): Generator<Row> {
  const summaries = new Map<string, EffectSummary>()
  const uncounted = new Set(fencedWorks)
  for (const row of rowsOf(snapshot, 'effect_intents ORDER BY work_id, sequence')) {
    const next = restored<EffectIntent>(effectIntents, row, works, uncounted)
    if (next) {
      const { evidence } = next
      const summary = summaries.get(evidence.workId) ?? { count: 0, unsettled: 0, undoable: 0 }
      countEffect(summary, evidence, 1)
      if (evidence.sequence !== summary.count) throw evidenceUnavailable(effectIntents)
      summaries.set(evidence.workId, summary)
    } else uncounted.add(row.work_id)
    yield next?.row ?? row
  }
  for (const { id, effectSummary } of works.values()) {
    if (uncounted.has(id)) continue
    const { count = 0, unsettled = 0, undoable = 0 } = summaries.get(id) ?? {}
    const isWhole =
      effectSummary.count === count &&
      effectSummary.unsettled === unsettled &&
      effectSummary.undoable === undoable
    if (!isWhole) throw evidenceUnavailable(effectIntents)
  }
}

/** Nothing for a damaged row, nor for one of a fenced work. */
function restored<Evidence extends Parameters<typeof isEvidenceOf>[1]>(
  table: EvidenceTable<Evidence>,
  row: Row,
  works: Works,
  fencedWorks: Fenced,
) {
  const evidence = fencedWorks.has(row.work_id) ? undefined : acceptEvidence(table, row)
  if (!evidence) return undefined
  const work = works.get(evidence.workId)
  if (!work || !isEvidenceOf(work, evidence)) throw evidenceUnavailable(table)
  return { evidence, row: { ...row, ...evidenceRow(table, evidence) } }
}

function rowsOf(snapshot: Database, from: string) {
  return snapshot.prepare(`SELECT * FROM ${from}`).iterate() as IterableIterator<Row>
}
