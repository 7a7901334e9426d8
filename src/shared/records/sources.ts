import * as z from 'zod'
import { sourceFailureSchema } from '../errors/sourceFailure.ts'
import { countSchema, hexDigestSchema, offsetDateTimeSchema, utcDateTimeSchema } from './scalars.ts'

const nonEmptyText = z.string().min(1)
const sourceResourceSchema = z.enum(['mail', 'calendar'])

/** The source that a read used. */
export const sourceAccessSchema = z
  .strictObject({
    /** The AI runtime provider whose connector was used. */
    providerId: z.string().min(1).max(160),
    connectorId: z.enum(['gmail', 'microsoft-mail', 'google-calendar', 'microsoft-calendar']),
    resource: sourceResourceSchema,
    accountId: z.string().min(1).max(1000).nullable(),
    /** The account identity's revision at the time of the read. */
    identityRevision: hexDigestSchema.nullable(),
  })
  .refine(
    ({ connectorId, resource, accountId, identityRevision }) =>
      resource === sourceResourceOf(connectorId) &&
      (accountId !== null || identityRevision === null),
    'Source identity and capability must agree.',
  )
export type SourceAccess = z.infer<typeof sourceAccessSchema>

/** A read that succeeded. */
export const sourceObservationSchema = z.strictObject({
  access: sourceAccessSchema,
  observedAt: offsetDateTimeSchema,
})
export type SourceObservation = z.infer<typeof sourceObservationSchema>

/** The supervised work and dependency incident that a read was deferred behind. */
export const sourceDeferralSchema = z.strictObject({
  accountId: nonEmptyText.nullable(),
  resource: z.enum(['mail', 'calendar', 'browser-research']),
  workId: nonEmptyText,
  generation: countSchema,
  episodeId: nonEmptyText,
  incidentId: nonEmptyText,
  incidentRevision: countSchema,
  observedAt: utcDateTimeSchema,
})
export type SourceDeferral = z.infer<typeof sourceDeferralSchema>

/** A read that failed. */
export const sourceAccessFailureSchema = z
  .strictObject({
    access: sourceAccessSchema.nullable(),
    resource: sourceResourceSchema,
    failure: sourceFailureSchema,
    observedAt: offsetDateTimeSchema,
    deferredFrom: sourceDeferralSchema.optional(),
  })
  .refine(
    ({ access, resource, deferredFrom }) =>
      (!access || access.resource === resource) &&
      (!deferredFrom ||
        (deferredFrom.resource === resource &&
          deferredFrom.accountId === (access?.accountId ?? null))),
  )
export type SourceAccessFailure = z.infer<typeof sourceAccessFailureSchema>

/** Mail messages of one read whose bodies were unavailable. */
export const sourceGapSchema = z.strictObject({
  access: sourceAccessSchema.refine(({ resource }) => resource === 'mail'),
  observedAt: offsetDateTimeSchema,
  reason: z.literal('body-unavailable'),
  messageIds: z.array(nonEmptyText).min(1).max(100_000),
})
export type SourceGap = z.infer<typeof sourceGapSchema>

export function sourceResourceOf(connectorId: string): z.infer<typeof sourceResourceSchema> {
  return connectorId === 'gmail' || connectorId === 'microsoft-mail' ? 'mail' : 'calendar'
}

/**
 * Two accesses name the same source exactly when their keys are equal. The keys of saved source
 * progress include this text: a changed form would lose that progress.
 */
export function sourceAccessScopeKey(access: SourceAccess | null | undefined) {
  if (!access) return ''
  const { providerId, connectorId, resource, accountId, identityRevision } = access
  return `source:${JSON.stringify([providerId, connectorId, resource, accountId, identityRevision])}:`
}

/** A granted access without an account or identity revision covers all of them. */
export function sourceAccessCovers(granted: SourceAccess, requested: SourceAccess) {
  return (
    granted.providerId === requested.providerId &&
    granted.connectorId === requested.connectorId &&
    granted.resource === requested.resource &&
    (granted.accountId === null || granted.accountId === requested.accountId) &&
    (granted.identityRevision === null || granted.identityRevision === requested.identityRevision)
  )
}
