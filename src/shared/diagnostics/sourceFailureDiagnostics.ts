import type { SourceFailure } from '../errors/sourceFailure.ts'
import type { DiagnosticFields } from '../records/diagnosticFields.ts'

/** What an event tells of a failure. Its fingerprint and retry time stay out of the log. */
export function sourceFailureDiagnostics(failure: SourceFailure): DiagnosticFields {
  const { stage, code, issue, count, httpStatus, providerCode } = failure
  return {
    stage,
    failureCode: code,
    count,
    ...(issue && { failureIssue: issue }),
    ...(httpStatus && { httpStatus }),
    ...(providerCode && { providerCode }),
  }
}
