/*
 * Builds the publication of a successful task capture that found nothing, for tests that care only
 * about its batch.
 */
import {
  type CapturePublication,
  capturePublicationSchema,
} from '../../src/shared/node/supervision/capturePublication.ts'
import type { CaptureBatch } from '../../src/shared/records/taskCapture.ts'

/**
 * Serves as the searched range and also as the start and completion of the receipt.
 */
const [from, through] = ['2030-04-01T00:00:00.000Z', '2030-05-01T00:00:00.000Z']

/** What one pass of a task capture over April has found: nothing. */
export function makePublication(batch: CaptureBatch): CapturePublication {
  // Parsing makes a wrong fixture fail here, not later in a test. The batch's index also names the
  // receipt: index 2 gives `receipt-2`.
  return capturePublicationSchema.parse({
    kind: 'task-capture',
    from,
    through,
    setup: false,
    savedEvidenceOnly: false,
    sourceRevisions: [],
    receipt: {
      schemaVersion: 1,
      receiptId: `receipt-${batch.index}`,
      sources: [],
      historical: false,
      startedAt: from,
      completedAt: through,
      durationMilliseconds: 1,
      observedReads: 0,
      proposed: 0,
      automaticallyAdded: 0,
      reviewQueued: 0,
      batch,
      outcome: 'succeeded',
      errorCode: null,
      sourceRange: { from, through },
    },
    effectiveProfile: null,
    fallbackReason: null,
    recoveryKey: null,
  })
}
