import { ZodError } from 'zod'
import { RoutineStageError } from '../runtime/RoutineStageError.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import type { LinkedInFailure } from '../shared/records/linkedIn.ts'
import { LinkedInAccessError } from './LinkedInAccessError.ts'

export interface Failing {
  failures?: LinkedInFailure[]
}

export type Item = Pick<LinkedInFailure, 'item' | 'revision'>

const mostRuns = 3
const mostKept = 500

const stageFailures = [
  'invalid-output',
  'structured-output-missing',
  'structured-output-retries-exhausted',
  'budget-reached',
  'timeout',
]

/** Whether it may concern this one item alone, so that the others are still worth a try. */
export function isItemFailure(error: unknown) {
  // A message may have told the model to write: that is refused, and the model gives up.
  if (error instanceof LinkedInAccessError) return /^read-/.test(error.reason)
  if (error instanceof RoutineStageError) return stageFailures.includes(error.failureCode)
  if (error instanceof ProductError) return error.code === 'validation-failed'
  return error instanceof ZodError
}

/** Nobody waits for it any more until it has changed. */
export function isLeftOut(review: Failing, item: Item) {
  return (findFailure(review, item)?.runs ?? 0) >= mostRuns
}

export function hasFailedIn(review: Failing, item: Item, operation: string) {
  return findFailure(review, item)?.operation === operation
}

/** The last one of a run. */
export function lastFailureOf({ failures = [] }: Failing, operation: string) {
  return failures.findLast((failure) => failure.operation === operation)
}

/**
 * Notes that a run could not do with an item. While nothing else has gone well in this run, the fault
 * may lie anywhere: then only its first failure counts, so that an hour without LinkedIn doesn't
 * empty the whole list.
 */
export function noteFailure(
  review: Failing,
  failed: Omit<LinkedInFailure, 'runs'>,
  { othersWentWell }: { othersWentWell: boolean },
) {
  const { failures = [] } = review
  const known = findFailure(review, failed)
  const counts = othersWentWell || !lastFailureOf(review, failed.operation)
  const runs = (known?.runs ?? 0) + Number(counts)
  review.failures = [...failures.filter((each) => each !== known), { ...failed, runs }].slice(
    -mostKept,
  )
}

export function forgetFailures(review: Failing, item: string) {
  if (review.failures) review.failures = review.failures.filter((each) => each.item !== item)
}

function findFailure({ failures = [] }: Failing, { item, revision }: Item) {
  return failures.find((each) => each.item === item && each.revision === revision)
}
