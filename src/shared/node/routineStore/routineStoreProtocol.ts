import * as z from 'zod'
import { request } from '../../contract/channel.ts'
import { countSchema } from '../../records/scalars.ts'

/** Why the store could not do what it was asked. */
export const storeFailureCodeSchema = z.enum([
  'cancelled',
  'conflict',
  'validation-failed',
  'uncertain-outcome',
  'storage-full',
  'storage-busy',
  'storage-unavailable',
])
export type StoreFailureCode = z.infer<typeof storeFailureCodeSchema>

/** What a failure is about when it isn't only about one record. */
const storeFailureScopeSchema = z.enum(['store', 'configuration'])
export type StoreFailureScope = z.infer<typeof storeFailureScopeSchema>

/** An answer that tells a failure is an answer, so that its code arrives as it is. */
const storeAnswerSchema = z.union([
  z.object({ value: z.unknown(), revision: countSchema }),
  z.object({ failure: storeFailureCodeSchema, scope: storeFailureScopeSchema.optional() }),
])
export type StoreAnswer = z.infer<typeof storeAnswerSchema>

/** What the main process asks of the routine store's process. */
export const routineStoreProtocol = {
  /** Opens the database at a path; anything else is refused before. */
  open: request(z.string().min(1), storeAnswerSchema),
  run: request(
    z.object({ operation: z.string(), args: z.array(z.unknown()).max(4) }),
    storeAnswerSchema,
  ),
}
