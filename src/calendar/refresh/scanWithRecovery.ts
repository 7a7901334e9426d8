/*
 * Runs a scan, and a second one from the latest checkpoint when the first has thrown or ended
 * early without a final failure. The second attempt has to be claimed as a retry. If it fails too,
 * what the first one read is still returned, with a failure that tells why it is partial.
 */
import { isNonRetryableFailure } from '../../runtime/stages/failureCodes.ts'
import { claimRetryOrYield } from '../../runtime/stages/stageBudgets.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { WorkspaceSaveError } from '../../shared/errors/storageErrors.ts'
import { classifySourceFailure } from '../../shared/node/errors/classifySourceFailure.ts'
import type { CalendarScanProgress } from '../../shared/records/calendar.ts'
import type {
  CalendarScanRequest,
  CalendarScanResult,
  CalendarSource,
} from '../sources/CalendarSource.ts'
import { isFinalFailure } from '../sources/isFinalFailure.ts'
import { isRetrySpent } from '../sources/isRetrySpent.ts'
import { mergeCalendarScanResults } from '../state/mergeCalendarScanResults.ts'

interface Means {
  source: CalendarSource
  /** How far the scan has come. */
  latest(): CalendarScanProgress | undefined
  assertCurrent(): Promise<void>
  /** The account has got another identity, so that the scan must begin anew under that one. */
  isVerified(): Promise<boolean>
}

/** Scans, and once more when that may help. */
export async function scanWithRecovery(
  request: CalendarScanRequest,
  { source, latest, assertCurrent, isVerified }: Means,
): Promise<CalendarScanResult> {
  const { execution, signal } = request
  const scan = async () => {
    await assertCurrent()
    // Read anew for each attempt, so the second goes on from the progress that the first has
    // reported.
    const checkpoint = latest()
    return source.scan({ ...request, ...(checkpoint && { checkpoint }) })
  }
  const scanAgain = async () => {
    await claimRetryOrYield(execution, signal)
    return scan()
  }

  let first: CalendarScanResult
  try {
    first = await scan()
  } catch (error) {
    if (!isRecoverableScanError(error, signal)) throw error
    // Thrown on without a retry, as the caller then scans under the new identity instead.
    if (isUnavailable(error) && (await isVerified())) throw error
    // When no retry is left, the first error is thrown, since it tells more than the refusal does.
    return scanAgain().catch((again) => {
      throw isRetrySpent(again) ? error : again
    })
  }
  const { complete, continuation, failure } = first
  // A continuation is left to the next turn, and a final failure would only come back.
  if (complete || continuation || (failure && isFinalFailure(failure))) return first
  try {
    const second = await scanAgain()
    return second.complete ? second : mergeCalendarScanResults(first, second)
  } catch (error) {
    // An abort or a failed save must reach the caller and not pass for a partial result.
    if (signal.aborted || error instanceof WorkspaceSaveError) throw error
    diagnostics.capture('calendar.refresh-issue', error, {
      resource: 'calendar',
      stage: 'scan',
      outcome: 'partial',
    })
    const again = classifySourceFailure(error, 'scan')
    // A `run-limit` says only that no second attempt was possible, so a failure of the first one
    // takes precedence.
    return { ...first, failure: again.code === 'run-limit' ? (failure ?? again) : again }
  }
}

function isRecoverableScanError(error: unknown, signal: AbortSignal) {
  if (signal.aborted || error instanceof WorkspaceSaveError || isNonRetryableFailure(error)) {
    return false
  }
  return !(error instanceof ProductError) || isUnavailable(error) || error.code === 'internal'
}

function isUnavailable(error: unknown) {
  return error instanceof ProductError && error.code === 'runtime-unavailable'
}
