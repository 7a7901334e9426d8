import * as z from 'zod'
import { type MemoryMutation, memoryMutationSchema } from '../memory/memoryDocument.ts'
import { hexDigestSchema, recordIdSchema, utcDateTimeSchema } from './scalars.ts'

const operationSchema = z.enum(['create', 'write', 'move', 'trash'])
const revisionSchema = hexDigestSchema.nullable()

/** What the history keeps of one change. Its id is the token that undoes it. */
export const mutationRecordSchema = z.object({
  mutationId: recordIdSchema,
  documentId: recordIdSchema,
  operation: operationSchema,
  /** Path and revision before and after; null where the document was not in memory. */
  beforePath: z.string().nullable(),
  afterPath: z.string().nullable(),
  beforeRevision: revisionSchema,
  afterRevision: revisionSchema,
  occurredAt: utcDateTimeSchema,
})
export type MutationRecord = z.infer<typeof mutationRecordSchema>

const effectPathSchema = z.string().min(1).max(4000).nullable()

/** One change of memory as the journal of routine work knows it. */
export const memoryEffectSchema = z.strictObject({
  operation: operationSchema,
  beforePath: effectPathSchema,
  afterPath: effectPathSchema,
  mutation: memoryMutationSchema,
  phase: z.enum(['prepared', 'committed', 'reconciled', 'rolled-back', 'superseded']),
  stepId: z.string().min(1).max(120).optional(),
})
export type MemoryEffect = z.infer<typeof memoryEffectSchema>

/** Hears of every change that routine work makes, before and after it is made. */
export interface MutationJournal {
  /** May fail to stop the change. */
  prepare(effect: MemoryEffect): void | Promise<void>
  committed(mutation: MemoryMutation): void | Promise<void>
  /** Fails when the routine's work is no longer current. */
  assertCurrent?(): void | Promise<void>
}

/** Another memory on which a change relies, as its caller read it. */
export interface ReadExpectation {
  documentId: string
  revision: string
  path?: string
}

/**
 * Whether the history proves a change: `superseded` when the documents have moved on since, and
 * `uncertain` when the evidence is missing or contradicts itself.
 */
export type MutationVerdict = 'verified' | 'superseded' | 'uncertain'

/** What the documents show of an effect. */
export interface EffectObservation {
  before: boolean
  after: boolean
  /** Whether any of its paths holds a document. */
  present: boolean
}

export interface EffectReadback {
  status: MutationVerdict
  appliedMutationIds: string[]
}
