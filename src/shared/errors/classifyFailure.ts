/*
 * Turns a thrown value into a failure record with a stage, a code and a count. Error classes whose
 * meaning is fixed are answered first; otherwise the failure and its causes are flattened into one
 * text, which patterns search for a code, an HTTP status and a provider code. Where no pattern
 * gives a code, the class has the last word. The searches and the digest share that one text, so a
 * change in how it is built can alter both results and fingerprints.
 */
import * as z from 'zod'
import { extractRetryNotBefore } from './extractRetryNotBefore.ts'
import { ProductError, type ProductErrorCode, WorkspaceBusyError } from './ProductError.ts'
import {
  type SourceFailure,
  type SourceFailureCode,
  type SourceFailureStage,
  sourceFailureSchema,
  sourceProviderCodeSchema,
} from './sourceFailure.ts'
import { EvidenceUnavailableError, WorkspaceSaveError } from './storageErrors.ts'

/**
 * Cut before the search and the digest: texts that differ only beyond this length share a
 * fingerprint.
 */
const maximumTextLength = 8000

/**
 * A code without an entry, such as `conflict`, leaves the decision to the text.
 */
const productErrorCodes: Partial<Record<ProductErrorCode, SourceFailureCode>> = {
  'policy-blocked': 'permission',
  'validation-failed': 'invalid-output',
  'not-found': 'not-found',
}

/** Ordered: the first pattern found in a failure's text decides. */
const textPatterns: [SourceFailureCode, RegExp][] = [
  [
    'authentication',
    /\b401\b|unauthenticated|unauthorized|invalid[_ -]grant|invalid[_ -]token|(?:token|credential|session) (?:has )?expired|authentication (?:required|failed)|not (?:logged|signed) in|sign[ -]?in required/i,
  ],
  [
    'permission',
    /\b403\b|forbidden|access.?denied|permission.?denied|does not have (?:the )?permission|insufficient (?:scope|permission)|read.?disabled/i,
  ],
  ['rate-limit', /\b429\b|rate.?limit|too many requests|throttl/i],
  ['timeout', /timed? ?out|timeout|ETIMEDOUT/i],
  ['not-found', /\b404\b|not.?found|does not exist|no such (?:message|thread|resource)/i],
  [
    'invalid-request',
    /\b400\b|invalid[ _]?(?:argument|parameter|request|id|uri)|bad request|validation error for|input should be a valid/i,
  ],
  [
    'unavailable',
    /\b50[0234]\b|service unavailable|temporarily unavailable|ECONNRESET|ECONNREFUSED|ENOTFOUND|fetch failed|network error|overloaded|backendError/i,
  ],
]

/**
 * A number counts only at the start of the text or after HTTP or status, so `Error 503` gives the
 * code `unavailable` but no status.
 */
const httpStatusPattern = /(?:^|HTTP(?:\/\d(?:\.\d)?)?\s*|status(?:Code)?["':=\s]+)([1-5]\d\d)\b/i

const providerCodePatterns = sourceProviderCodeSchema.options.map(
  (code) => [code, new RegExp(`\\b${code}\\b`)] as const,
)

/** Gives the SHA-256 of a text. The window has none, so its failures carry no fingerprint. */
export type Digest = (text: string) => string

/** Reads any thrown value as one of the few kinds of failure that callers can respond to. */
export function classifyFailure(
  failure: unknown,
  stage: SourceFailureStage,
  count = 1,
  digest?: Digest,
): SourceFailure {
  const known = classifyKnownError(failure, stage, count)
  if (known) return known

  const text = flattenErrorText(failure).slice(0, maximumTextLength)
  const fingerprint = digest && text.trim() ? { fingerprint: digest(text) } : {}
  // Must precede the patterns, or a RangeError saying `timeout` would count as a time-out.
  // TypeError is left for later because a failed fetch is one too, with a text that the patterns
  // know.
  if (failure instanceof RangeError || failure instanceof ReferenceError) {
    return { stage, count, code: 'internal-error', ...fingerprint }
  }

  const httpStatus = httpStatusPattern.exec(text)?.[1]
  const retryNotBefore = stage === 'storage' ? undefined : extractRetryNotBefore(failure)
  const providerCode = providerCodePatterns.find(([, pattern]) => pattern.test(text))?.[0]
  return {
    stage,
    count,
    code: codeFromText(text) ?? codeOfUnknown(failure),
    ...(httpStatus && { httpStatus: Number(httpStatus) }),
    ...(retryNotBefore && { retryNotBefore }),
    ...(providerCode && { providerCode }),
    ...fingerprint,
  }
}

function classifyKnownError(
  failure: unknown,
  stage: SourceFailureStage,
  count: number,
): SourceFailure | undefined {
  // This class extends ProductError with the code `conflict`, so it must be tested first; the
  // general branch would find no entry and the result would be `unknown`.
  if (failure instanceof WorkspaceBusyError) {
    return { stage: 'storage', count, code: 'unavailable', issue: 'workspace-busy' }
  }
  if (failure instanceof WorkspaceSaveError) {
    const isRefused = failure.code === 'EPERM' || failure.code === 'EACCES'
    return { stage: 'storage', count, code: isRefused ? 'permission' : 'unavailable' }
  }
  if (failure instanceof EvidenceUnavailableError) {
    const issue = failure.reason === 'storage-busy' ? ({ issue: 'workspace-busy' } as const) : {}
    return { stage: 'storage', count, code: 'unavailable', ...issue }
  }
  if (failure instanceof ProductError) {
    const carried = sourceFailureSchema.safeParse(failure.detail.failure)
    // The carried stage and details stay, but the count is this call's: 4 carried and 2 passed
    // give 2.
    if (carried.success) return { ...carried.data, count }
    const code = productErrorCodes[failure.code]
    return code && { stage, count, code }
  }
  if (failure instanceof z.ZodError) return { stage, count, code: 'invalid-output' }
  return undefined
}

function codeFromText(text: string) {
  return textPatterns.find(([, pattern]) => pattern.test(text))?.[0]
}

function codeOfUnknown(failure: unknown): SourceFailureCode {
  if (failure instanceof TypeError) return 'internal-error'
  if (failure instanceof ProductError && failure.code === 'runtime-unavailable') {
    return 'unavailable'
  }
  return 'unknown'
}

/** Everything that a failure and its causes say, as one text to search. */
export function flattenErrorText(failure: unknown, depth = 0): string {
  // The failure itself is depth 0, so three levels below it are read; this also ends a chain of
  // causes that loops.
  if (depth > 3) return ''
  if (typeof failure === 'string') return failure
  if (typeof failure !== 'object' || failure === null) return ''
  try {
    const { message, code, status, statusCode, error, cause } = failure as Record<string, unknown>
    const shownStatus = status ?? statusCode
    // Numbers give no text of their own, so the status is written as `status:504`, a form that
    // `httpStatusPattern` finds.
    return [message, code, shownStatus == null ? '' : `status:${shownStatus}`, error, cause]
      .map((part) => flattenErrorText(part, depth + 1))
      .join(' ')
  } catch {
    // A failure whose members cannot be read must not hide the failure that is being classified.
    return ''
  }
}
