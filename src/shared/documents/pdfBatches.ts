import { ProductError } from '../errors/ProductError.ts'

const remedy = 'smaller page batches.'

/** For a PDF that is more than one AI request takes. */
export function tooLargeForRequest(problem: string) {
  return new ProductError('validation-failed', `${problem} ${remedy}`)
}

/** Also for a failure that has come from another process, with nothing but its message. */
export function needsSmallerBatches(failure: unknown) {
  return failure instanceof Error && failure.message.endsWith(remedy)
}
