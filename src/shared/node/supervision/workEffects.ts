import * as z from 'zod'
import { memoryMutationSchema } from '../../memory/memoryDocument.ts'
import { type MemoryEffect, memoryEffectSchema } from '../../records/memoryChanges.ts'
import { countSchema } from '../../records/scalars.ts'

const nonEmptyText = z.string().min(1)

/** Counts over the recorded effects of a work. */
export const effectSummarySchema = z
  .object({
    count: countSchema,
    /** Prepared or committed, and not compared with the documents yet. */
    unsettled: countSchema,
    undoable: countSchema,
  })
  .refine(
    ({ count, unsettled, undoable }) => unsettled <= count && undoable <= count,
    'Routine effect counts exceed their admitted scope.',
  )
export type EffectSummary = z.infer<typeof effectSummarySchema>

const settledPhaseSchema = z.enum(['reconciled', 'rolled-back', 'superseded'])
/** How an effect was settled once it was compared with the documents. */
export type EffectDisposition = z.infer<typeof settledPhaseSchema>

/** One change of one memory document by a routine. */
export type RoutineEffect = MemoryEffect

/** An effect as the routine store keeps it, under the id of its mutation. */
export const effectIntentSchema = z.object({
  workId: nonEmptyText,
  workspaceId: nonEmptyText,
  generation: countSchema,
  /** Its place among the effects of its work, from 1. */
  sequence: z.int().min(1),
  effect: memoryEffectSchema,
  retainUndo: z.boolean(),
})
export type EffectIntent = z.infer<typeof effectIntentSchema>

const settlement = { ids: z.array(nonEmptyText), phase: settledPhaseSchema }

/** A step in the life of effects: written down before the change, after it, and once compared. */
export const writeIntentActionSchema = z.discriminatedUnion('action', [
  z.object({ action: z.literal('prepare'), effect: memoryEffectSchema }),
  z.object({ action: z.literal('commit'), mutation: memoryMutationSchema }),
  z.object({
    action: z.literal('settle'),
    ...settlement,
    /** Those that the user can still undo. */
    retainedIds: z.array(z.string()).default([]),
  }),
  z.object({
    action: z.literal('settle-page'),
    ...settlement,
    ids: settlement.ids.max(64),
    retainedIds: z.array(z.string()).max(64).default([]),
  }),
])
export type WriteIntentAction = z.infer<typeof writeIntentActionSchema>
