import { type CaptureReceipt, captureBatchHasMore } from '../../../shared/records/taskCapture.ts'
import type {
  CompletionCheck,
  ReceiptCheck,
} from '../../../supervision/completion/CompletionVerifier.ts'
import type { TaskCaptureService } from '../TaskCaptureService.ts'

/** A pass is done when all that it has placed is where its receipt says, or the user has moved it on. */
export function taskCaptureCheck(
  capture: Pick<TaskCaptureService, 'verifyReceipt'>,
): CompletionCheck {
  return {
    async verify({ receipt, earlier }): Promise<ReceiptCheck> {
      const { captureReceipt, priorProof, completedTargetIds, stepId } = receipt
      const unproved: ReceiptCheck = { status: 'needs-recovery', evidence: stepId, targets: [] }
      if (!captureReceipt) return unproved
      if (priorProof) {
        for await (const { captureReceipt: batch, ...step } of earlier()) {
          if (step.stepId !== 'task-capture' || step.outcome !== 'completed' || !batch)
            return unproved
          if ((await capture.verifyReceipt(batch)) === 'uncertain') return uncertainEffects(batch)
        }
      }
      const found = await capture.verifyReceipt(captureReceipt)
      if (found === 'uncertain') return uncertainEffects(captureReceipt)
      // The user may go on with a task while the next batch waits: that must not hold it up.
      const { batch } = captureReceipt
      if (found === 'verified' || (batch && captureBatchHasMore(batch)))
        return {
          status: 'verified',
          targets: completedTargetIds,
          evidence: [captureReceipt, priorProof ?? null],
        }
      return { status: 'superseded', evidence: captureReceipt.receiptId, targets: [] }
    },
  }
}

function uncertainEffects({ receiptId }: CaptureReceipt): ReceiptCheck {
  return { status: 'uncertain-effects', evidence: receiptId, targets: [] }
}
