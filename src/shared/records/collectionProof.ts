import * as z from 'zod'
import { hexDigestSchema } from './scalars.ts'

/** Shows later that what an operation collected from a source still stands. */
export const collectionProofSchema = z.strictObject({
  operation: hexDigestSchema,
  /** What was asked for, and with which AI profile. */
  scope: hexDigestSchema,
  /** The revision of what was collected. */
  evidence: hexDigestSchema,
})
