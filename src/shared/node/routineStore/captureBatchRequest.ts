import * as z from 'zod'
import { routineContinuationSchema, stepReceiptSchema } from '../../records/routineProgress.ts'
import { executionOwnerSchema } from '../supervision/stageSnapshots.ts'

/** Saves one finished batch of a task capture, and queues the rest. */
export const captureBatchRequestSchema = z.object({
  owner: executionOwnerSchema,
  receipt: stepReceiptSchema,
  continuation: routineContinuationSchema,
})
export type CaptureBatchRequest = z.infer<typeof captureBatchRequestSchema>
