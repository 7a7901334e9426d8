import { latestTimestamp } from '../shared/errors/latestTimestamp.ts'
import { ProductError, type ProductErrorCode } from '../shared/errors/ProductError.ts'
import type { SourceFailure } from '../shared/errors/sourceFailure.ts'
import { mapRuntimeFailureCode } from '../shared/node/errors/mapRuntimeFailureCode.ts'
import type { SourceAccess } from '../shared/records/sources.ts'

interface Facts {
  /** When trying again may help. */
  retryNotBefore?: string
  /** What went wrong, where more is known than the code says. */
  failure?: SourceFailure
  sourceAccess?: SourceAccess
}

/** Why a bounded piece of AI work could not finish, in the codes by which routines recover. */
export class RoutineStageError extends ProductError {
  readonly failureCode: string
  readonly retryNotBefore: string | undefined

  constructor(failureCode: string, message: string, facts: Facts = {}, options?: ErrorOptions) {
    const { retryNotBefore, sourceAccess } = facts
    const retryTime = latestTimestamp(retryNotBefore)
    const failure = {
      ...(facts.failure ?? mapRuntimeFailureCode(failureCode, message)),
      ...(retryTime && { retryNotBefore: retryTime }),
    }
    const detail = { failure, ...(sourceAccess && { sourceAccess }) }
    super(productErrorCode(failureCode, failure), message, detail, options)
    this.failureCode = failureCode
    this.retryNotBefore = retryNotBefore
  }
}

function productErrorCode(failureCode: string, { code }: SourceFailure): ProductErrorCode {
  if (failureCode === 'cancelled') return 'cancelled'
  if (code === 'invalid-output') return 'validation-failed'
  return code === 'authentication' || code === 'unavailable' ? 'runtime-unavailable' : 'internal'
}
