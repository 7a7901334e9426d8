/*
 * Defines the record in which failures are counted by stage and code, with schemas that validate
 * it and types inferred from them. The predicates tell whether a retry has to wait, whether one
 * may help and whether a run reached its limit. `mergeSourceFailures` condenses a list into one
 * record for each kind and leaves its input unchanged.
 */
import * as z from 'zod'
import { hexDigestSchema, utcDateTimeSchema } from '../records/scalars.ts'
import { latestTimestamp } from './latestTimestamp.ts'

const sourceFailureStageSchema = z.enum(['read', 'scan', 'classification', 'runtime', 'storage'])
export type SourceFailureStage = z.infer<typeof sourceFailureStageSchema>

export const sourceFailureCodeSchema = z.enum([
  'authentication',
  'permission',
  'rate-limit',
  'timeout',
  'unavailable',
  'provider-stopped',
  'not-found',
  'invalid-request',
  'invalid-output',
  'incomplete',
  'run-limit',
  'internal-error',
  'unknown',
])
export type SourceFailureCode = z.infer<typeof sourceFailureCodeSchema>

/** Ordered: of several codes in one failure, the first one here is recorded. */
export const sourceProviderCodeSchema = z.enum([
  'ErrorItemNotFound',
  'ErrorInvalidIdMalformed',
  'ErrorAccessDenied',
  'InvalidAuthenticationToken',
  'ResourceNotFound',
  'invalidArgument',
  'invalid_json_schema',
  'invalid_request_error',
  'notFound',
  'backendError',
  'rateLimitExceeded',
  'quotaExceeded',
  'ECONNRESET',
  'ECONNREFUSED',
  'ENOTFOUND',
  'ETIMEDOUT',
])
export type SourceProviderCode = z.infer<typeof sourceProviderCodeSchema>

export const sourceFailureIssueSchema = z.enum([
  'missing-item',
  'body-unavailable',
  'invalid-disposition',
  'invalid-reason',
  'invalid-rank',
  'source-changed',
  'batch-incomplete',
  'workspace-busy',
])
export type SourceFailureIssue = z.infer<typeof sourceFailureIssueSchema>

/** One or more equal failures of a source read, a model step or a storage step. */
export const sourceFailureSchema = z.strictObject({
  stage: sourceFailureStageSchema,
  code: sourceFailureCodeSchema,
  count: z.int().positive(),
  retryNotBefore: utcDateTimeSchema.optional(),
  httpStatus: z.int().min(100).max(599).optional(),
  providerCode: sourceProviderCodeSchema.optional(),
  /** Tells repeated identical failures apart from new ones. */
  fingerprint: hexDigestSchema.optional(),
  issue: sourceFailureIssueSchema.optional(),
})
export type SourceFailure = z.infer<typeof sourceFailureSchema>

/**
 * `extend` keeps the object strict, so a record with `accountId` passes here but not under
 * `sourceFailureSchema`.
 */
export const mailSourceFailureSchema = sourceFailureSchema.extend({
  accountId: z.string().min(1).max(1000),
  provider: z.enum(['gmail', 'microsoft-mail']),
})
export type MailSourceFailure = z.infer<typeof mailSourceFailureSchema>

/**
 * Looks at the time alone: a failure without `retryNotBefore`, or whose time is exactly now, is
 * not deferred, even if a retry could not help.
 */
export function isRetryDeferred({ retryNotBefore }: SourceFailure, now = new Date()) {
  return retryNotBefore !== undefined && Date.parse(retryNotBefore) > now.getTime()
}

const retryableCodes = new Set<SourceFailureCode>([
  'rate-limit',
  'timeout',
  'unavailable',
  'provider-stopped',
  'invalid-output',
  'incomplete',
])

/** Whether an automatic retry may help. */
export function isRetryableSourceFailure({ stage, code, issue }: SourceFailure) {
  // Comes before the codes so that it overrides them: a 'timeout' would be retryable, but not in
  // the stage 'storage'.
  if (stage === 'storage' || issue === 'body-unavailable') return false
  return retryableCodes.has(code) || (code === 'unknown' && (stage === 'read' || stage === 'scan'))
}

/**
 * The stage matters as well: 'run-limit' in the stage 'read' gives false.
 */
export function isRunLimitFailure({ stage, code }: SourceFailure) {
  return code === 'run-limit' && (stage === 'runtime' || stage === 'classification')
}

/** Sums failures of the same kind, in the order of their first appearance. */
export function mergeSourceFailures(failures: SourceFailure[]): SourceFailure[] {
  const merged = new Map<string, SourceFailure>()
  for (const { retryNotBefore, ...failure } of failures) {
    const { stage, code, issue, httpStatus, providerCode } = failure
    // In an array, `JSON.stringify` writes undefined as null, so absent fields keep their place
    // and two failures that lack the same field still match. Count, retry time and fingerprint
    // stay out of the key, because failures that differ only in these are to be merged.
    const key = JSON.stringify([stage, code, issue, httpStatus, providerCode])
    const earlier = merged.get(key)
    const latestRetry = latestTimestamp(earlier?.retryNotBefore, retryNotBefore)
    // Setting a key that exists keeps its place in the `Map`, which preserves the order of first
    // appearance. The fingerprint comes from the latest failure, and is dropped if that one has
    // none. Without a retry time the property is left out, not set to undefined.
    merged.set(key, {
      ...failure,
      count: failure.count + (earlier?.count ?? 0),
      ...(latestRetry && { retryNotBefore: latestRetry }),
    })
  }
  return [...merged.values()]
}
