import * as z from 'zod'
import { memoryEffectSchema } from '../../records/memoryChanges.ts'
import { countSchema } from '../../records/scalars.ts'

const nonEmptyText = z.string().min(1)

/** One attempt of recovery to take back one change of a work. */
export const effectRollbackSchema = z.object({
  workId: nonEmptyText,
  workspaceId: nonEmptyText,
  generation: countSchema,
  /** The place of the change among those of its work. */
  sequence: z.int().min(1),
  attempt: z.int().min(1),
  originalMutationId: nonEmptyText,
  /** The change that undoes it. */
  effect: memoryEffectSchema,
  status: z.enum(['prepared', 'verified', 'no-effect']),
})
export type EffectRollback = z.infer<typeof effectRollbackSchema>

/** The work whose effects are read, in the state in which the caller has read it. */
const reader = { workId: nonEmptyText, generation: countSchema, revision: countSchema }
const place = { after: countSchema.default(0), reverse: z.boolean().default(false) }

export const effectPageQuerySchema = z.object({
  ...reader,
  ...place,
  limit: z.int().min(1).max(128).default(64),
  /** Only this one. */
  mutationId: nonEmptyText.optional(),
})
export type EffectPageQuery = z.input<typeof effectPageQuerySchema>

export const effectRollbackQuerySchema = z.object({ ...reader, sequence: z.int().min(1) })
export type EffectRollbackQuery = z.input<typeof effectRollbackQuerySchema>

export const rollbackPageQuerySchema = z.object({
  ...reader,
  ...place,
  limit: z.int().min(1).max(64).default(32),
})
export type RollbackPageQuery = z.input<typeof rollbackPageQuerySchema>
