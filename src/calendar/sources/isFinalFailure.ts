import {
  isRetryDeferred,
  type SourceFailure,
  type SourceFailureCode,
} from '../../shared/errors/sourceFailure.ts'

const finalCodes = new Set<SourceFailureCode>([
  'authentication',
  'permission',
  'rate-limit',
  'invalid-request',
  'not-found',
])

/** Whether asking the same calendar again now would be of no use. */
export function isFinalFailure(failure: SourceFailure) {
  return isRetryDeferred(failure) || finalCodes.has(failure.code)
}
