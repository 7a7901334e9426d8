/*
 * Reduces whatever was thrown to a few plain fields, and makes from such fields the problem that
 * the user reads. The second step needs nothing of the original error, so it works just as well on
 * fields that were kept in a receipt.
 */
import * as z from 'zod'
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { extractRetryNotBefore } from '../../shared/errors/extractRetryNotBefore.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sourceFailureSchema } from '../../shared/errors/sourceFailure.ts'
import { EvidenceUnavailableError, WorkspaceSaveError } from '../../shared/errors/storageErrors.ts'
import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import { sourceAccessSchema } from '../../shared/records/sources.ts'
import type { CaptureReceipt } from '../../shared/records/taskCapture.ts'
import { routineProblem, routineProblemForFailure } from '../../shared/routines/routineProblem.ts'

/** What a receipt tells of a failure. */
export function describeCaptureFailure(failure: unknown) {
  // A detail that doesn't fit its schema is left out and throws nothing: `safeParse` then has no
  // data.
  const detail = failure instanceof ProductError ? failure.detail : {}
  const cause = sourceFailureSchema.safeParse(detail.failure).data
  const sourceAccess = sourceAccessSchema.safeParse(detail.sourceAccess).data
  const retryNotBefore = extractRetryNotBefore(failure)
  return {
    errorCode: captureFailureCode(failure),
    ...(retryNotBefore && { retryNotBefore }),
    ...(cause && { cause }),
    ...(sourceAccess && { sourceAccess }),
  }
}

type Failed = Partial<Pick<CaptureReceipt, 'cause' | 'sourceAccess' | 'errorCode'>>

/** What the user reads of a failure. Its cause knows more than its code: whether to sign in, say. */
export function captureProblem(
  { cause: failure, sourceAccess, errorCode }: Failed,
  { providerId, retryable }: { providerId: string; retryable: boolean },
): RoutineProblem {
  // Without a saved cause, the code is all there is to go by.
  if (!failure) return routineProblemForFailure('task-capture', errorCode, retryable, providerId)
  const detail = { failure, sourceAccess }
  // This error is never thrown. It only puts the saved cause back into the detail of a
  // ProductError, where `describeCaptureFailure` had found it.
  const error = new ProductError('runtime-unavailable', 'The source could not be read.', detail)
  return routineProblem('task-capture', error, { providerId, retryable })
}

function captureFailureCode(failure: unknown) {
  if (failure instanceof RoutineStageError) return failure.failureCode
  if (failure instanceof WorkspaceSaveError || failure instanceof EvidenceUnavailableError)
    return failure.reason
  // Also when a saved file was no valid record: that isn't the AI's fault.
  if (failure instanceof ProductError) return failure.code
  // Looks one level deep: an Error caused by a ZodError counts, but one whose cause has a ZodError
  // as its own cause ends as `capture-failed`.
  if (failure instanceof z.ZodError || (failure as Error).cause instanceof z.ZodError)
    return 'invalid-agent-output'
  return 'capture-failed'
}
