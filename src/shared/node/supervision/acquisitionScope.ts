import * as z from 'zod'
import { calendarConnectorIdSchema } from '../../records/calendar.ts'
import { hexDigestSchema, offsetDateTimeSchema, recordIdSchema } from '../../records/scalars.ts'
import { sourceAccessSchema } from '../../records/sources.ts'
import { sha256Hex } from '../sha256Hex.ts'

const accountIdSchema = z.string().min(1).max(1000)

const calendarAccountSchema = z.strictObject({
  accountId: accountIdSchema,
  identityKey: recordIdSchema,
  connectorId: calendarConnectorIdSchema,
  sourceAccess: sourceAccessSchema.optional(),
})

const mailAccountSchema = z.strictObject({
  accountId: accountIdSchema,
  provider: z.enum(['gmail', 'microsoft-mail']),
  identityKey: hexDigestSchema,
  sourceAccess: sourceAccessSchema.optional(),
})

const rangeSchema = z
  .strictObject({ from: offsetDateTimeSchema, through: offsetDateTimeSchema })
  .refine(({ from, through }) => Date.parse(from) <= Date.parse(through))

const scopeFields = {
  range: rangeSchema.optional(),
  /** Not even the accounts were known when the work was admitted. */
  discoveryPending: z.literal(true).optional(),
  discoveryResolved: z.literal(true).optional(),
}

const scopeSchema = z.discriminatedUnion('resource', [
  z.strictObject({
    resource: z.literal('calendar'),
    ...scopeFields,
    accounts: z.array(calendarAccountSchema).max(1000),
    /** Digests of the accounts that could not be identified at admission. */
    unresolvedTargets: z.array(hexDigestSchema).optional(),
    resolvedAccounts: z.array(calendarAccountSchema).max(1000).optional(),
  }),
  z.strictObject({
    resource: z.literal('mail'),
    ...scopeFields,
    accounts: z.array(mailAccountSchema).max(1000),
    /** The accounts that could not be identified at admission. */
    unresolvedTargets: z.array(accountIdSchema).optional(),
    resolvedAccounts: z.array(mailAccountSchema).max(1000).optional(),
  }),
])

/** The accounts that a work may read: fixed at its admission, so that a retry reads the same. */
export type AcquisitionScope = z.infer<typeof scopeSchema>

export const acquisitionScopeSchema = scopeSchema
  .refine(hasConsistentAccounts, 'Acquisition accounts must be unique and within their bound.')
  .refine(hasConsistentDiscovery, 'Only a scope without accounts can wait for their discovery.')
  .refine(
    (scope) => scope.resource === 'mail' || ownsResolvedAccounts(scope),
    'Resolved Calendar identities must belong to the original work.',
  )
  .refine(
    (scope) => scope.resource === 'calendar' || ownsResolvedAccounts(scope),
    'Resolved acquisition identities must belong to the original work.',
  )

const maximumScopes = 64
const maximumScopesBytes = 262_144

/** The scopes of one work, by the key of the source read that they belong to. */
export const acquisitionScopesSchema = z
  .record(hexDigestSchema, acquisitionScopeSchema)
  .refine(
    (scopes) =>
      Object.keys(scopes).length <= maximumScopes &&
      Buffer.byteLength(JSON.stringify(scopes)) <= maximumScopesBytes,
    'Acquisition scope exceeds its admitted bound.',
  )

/** Whether an account is one that could not be identified when the scope was admitted. */
export function resolvesTarget(
  { resource, unresolvedTargets = [] }: Pick<AcquisitionScope, 'resource' | 'unresolvedTargets'>,
  accountId: string,
) {
  return unresolvedTargets.includes(resource === 'mail' ? accountId : sha256Hex(accountId))
}

function hasConsistentAccounts({ accounts, resolvedAccounts = [], ...scope }: AcquisitionScope) {
  const accountIds = [...accounts, ...resolvedAccounts].map(({ accountId }) => accountId)
  const targets = scope.unresolvedTargets ?? []
  return (
    accountIds.length <= 1000 &&
    new Set(accountIds).size === accountIds.length &&
    new Set(targets).size === targets.length
  )
}

function hasConsistentDiscovery(scope: AcquisitionScope) {
  if (!scope.discoveryPending) return !scope.discoveryResolved
  return !scope.accounts.length && !scope.unresolvedTargets?.length
}

function ownsResolvedAccounts(scope: AcquisitionScope) {
  const { discoveryResolved, resolvedAccounts = [] } = scope
  return (
    discoveryResolved === true ||
    resolvedAccounts.every(({ accountId }) => resolvesTarget(scope, accountId))
  )
}
