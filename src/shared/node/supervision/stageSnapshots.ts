import * as z from 'zod'
import { localContinuationKindSchema } from '../../records/routines.ts'
import { countSchema, hexDigestSchema } from '../../records/scalars.ts'

const nonEmptyText = z.string().min(1)

/** The turn that asks the routine store for a change: a turn that has ended is refused. */
export const executionOwnerSchema = z.strictObject({
  workId: nonEmptyText,
  workspaceId: nonEmptyText,
  /** Of the work, as the turn last read it. */
  generation: countSchema,
  revision: countSchema,
  occurrenceId: nonEmptyText,
  /** Of the run. */
  runGeneration: countSchema,
  turn: countSchema,
  executionToken: nonEmptyText,
})
export type ExecutionOwner = z.infer<typeof executionOwnerSchema>

const maximumSnapshotBytes = 20 * 1024 * 1024

/** Names a value that a turn saves for later turns of its work. */
export const stageSnapshotKeySchema = z.strictObject({
  owner: executionOwnerSchema,
  key: hexDigestSchema,
  /** Absent: `analysis`. */
  purpose: z.enum(['acquisition', 'analysis']).optional(),
})
export type StageSnapshotKey = z.infer<typeof stageSnapshotKeySchema>

export const stageSnapshotSchema = stageSnapshotKeySchema.extend({
  /** The routine can go on from this value without its AI provider. */
  localContinuation: localContinuationKindSchema.optional(),
  value: z.string().refine(isStageValue, 'Stage snapshot exceeds its byte limit.'),
})
export type StageSnapshot = z.infer<typeof stageSnapshotSchema>

/** A snapshot as a row of the routine store. */
export const storedStageSnapshotSchema = z.strictObject({
  workspace: nonEmptyText,
  work_id: nonEmptyText,
  key: hexDigestSchema,
  scope: z.string(),
  value: z.string().max(maximumSnapshotBytes),
  digest: hexDigestSchema,
})
export type StoredStageSnapshot = z.infer<typeof storedStageSnapshotSchema>

/** Whether a value is small enough to be saved. */
export function isStageValue(value: string) {
  return value.length <= maximumSnapshotBytes && Buffer.byteLength(value) <= maximumSnapshotBytes
}
