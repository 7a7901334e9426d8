/*
 * Works out the new counts and records of a work's effects when a write is prepared, committed or
 * moved to a later phase. Nothing is saved here: `read` supplies the stored records, and the
 * caller receives the summary and the changed records together. A prepared effect adds a record;
 * other actions advance stored ones after a check that they belong to the work. Any mismatch
 * throws before a result is returned, so a batch is applied as a whole or not at all.
 */
import { ProductError } from '../../errors/ProductError.ts'
import { isSameJson } from '../../isSameJson.ts'
import {
  type EffectIntent,
  type EffectSummary,
  effectSummarySchema,
  type RoutineEffect,
  type WriteIntentAction,
  writeIntentActionSchema,
} from './workEffects.ts'

interface EffectOwner {
  id: string
  workspaceId: string
  generation: number
  /**
   * Must match the stored records, because it is adjusted by differences and never recounted.
   */
  effectSummary: EffectSummary
}

/** What a step in the life of a work's effects makes of its counts and records. */
export function applyWriteIntent(
  work: EffectOwner,
  action: WriteIntentAction,
  read: (mutationId: string) => EffectIntent | null,
): { summary: EffectSummary; records: EffectIntent[] } {
  const step = writeIntentActionSchema.parse(action)
  if (step.action === 'prepare') {
    const record = prepare(work, step.effect, read)
    return { summary: summarize(work, [[null, record]]), records: [record] }
  }

  // A repeated id would be subtracted twice: with one unsettled effect, the count would end at -1.
  const ids = step.action === 'commit' ? [step.mutation.mutationId] : [...new Set(step.ids)]
  const changes = ids.map((id): [EffectIntent, EffectIntent] => {
    const stored = read(id)
    if (!stored || !isOwned(work, stored, id)) throw inconsistentEvidence()
    return [stored, advance(stored, step)]
  })
  return { summary: summarize(work, changes), records: changes.map(([, record]) => record) }
}

function prepare(
  { id, workspaceId, generation, effectSummary }: EffectOwner,
  effect: RoutineEffect,
  read: (mutationId: string) => EffectIntent | null,
): EffectIntent {
  if (effect.phase !== 'prepared' || read(effect.mutation.mutationId)) {
    throw new ProductError('conflict', 'The routine write intent is not new.')
  }
  // With a count of 4 the new record gets sequence 5, and the summary then counts 5 as well. Later
  // steps leave the count as it is, so the numbers do not repeat.
  return {
    workId: id,
    workspaceId,
    generation,
    sequence: effectSummary.count + 1,
    effect,
    retainUndo: true,
  }
}

function advance(
  stored: EffectIntent,
  step: Exclude<WriteIntentAction, { action: 'prepare' }>,
): EffectIntent {
  const { effect, retainUndo } = stored
  const isOpen = isUnsettled(effect)
  if (step.action === 'commit') {
    const isSame = isSameJson(effect.mutation, step.mutation)
    if (!isOpen || !isSame) throw inconsistentEvidence()
    return { ...stored, effect: { ...effect, phase: 'committed' } }
  }
  const retains = step.retainedIds.includes(effect.mutation.mutationId)
  // A settled effect accepts the same step again, with equal phase and retention, and stays
  // unchanged; any other change to it is refused.
  const isRepeated = effect.phase === step.phase && retainUndo === retains
  if (!isOpen && !isRepeated) throw inconsistentEvidence()
  return { ...stored, effect: { ...effect, phase: step.phase }, retainUndo: retains }
}

/**
 * A record of generation 3 may be advanced by the work at generation 5, but not the other way
 * round.
 */
function isOwned(work: EffectOwner, stored: EffectIntent, mutationId: string) {
  return (
    stored.workId === work.id &&
    stored.workspaceId === work.workspaceId &&
    stored.generation <= work.generation &&
    stored.effect.mutation.mutationId === mutationId
  )
}

function summarize(
  { effectSummary }: EffectOwner,
  changes: [EffectIntent | null, EffectIntent][],
): EffectSummary {
  // A copy, so that the work's own summary stays untouched if the check below throws.
  const summary = { ...effectSummary }
  for (const [before, after] of changes) {
    // The new state is added and the old one taken out: a prepared, undoable effect that settles
    // without retention changes count by 0, unsettled by -1 and undoable by -1.
    countEffect(summary, after, 1)
    if (before) countEffect(summary, before, -1)
  }
  if (!effectSummarySchema.safeParse(summary).success) throw inconsistentEvidence()
  return summary
}

/** Adds an effect to the counts over a work's effects, or takes it out. */
function countEffect(summary: EffectSummary, record: EffectIntent, sign: 1 | -1) {
  const isUndoable = record.retainUndo && record.effect.mutation.undoToken !== null
  summary.count += sign
  summary.unsettled += isUnsettled(record.effect) ? sign : 0
  summary.undoable += isUndoable ? sign : 0
}

/** Whether an effect was not compared with the documents yet. */
export function isUnsettled({ phase }: RoutineEffect) {
  return phase === 'prepared' || phase === 'committed'
}

/**
 * Returned rather than thrown, so that the `throw` at each caller lets the compiler narrow the
 * types after it.
 */
function inconsistentEvidence() {
  return new ProductError(
    'uncertain-outcome',
    'Routine mutation evidence is unavailable or inconsistent.',
  )
}
