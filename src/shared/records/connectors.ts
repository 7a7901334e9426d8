import * as z from 'zod'
import { sourceFailureSchema } from '../errors/sourceFailure.ts'
import {
  accountAddressSchema,
  accountProviderFamilySchema,
  accountResourceSchema,
  accountRoleSchema,
  connectionStateSchema,
  externalAccountSchema,
} from './externalAccounts.ts'
import { countSchema, hexDigestSchema, offsetDateTimeSchema } from './scalars.ts'
import { type SourceAccess, sourceAccessSchema, sourceResourceOf } from './sources.ts'
import { trimmedText } from './trimmedText.ts'

const connectorIdSchema = trimmedText(200)
const displayNameSchema = trimmedText(120)
const detailSchema = trimmedText(500)
const capabilitySchema = z.string().trim().min(1)
const toolNameSchema = trimmedText(1000)

/** What a connector descriptor declares. */
const connectorDefinitionSchema = z.object({
  connectorId: connectorIdSchema,
  displayName: displayNameSchema,
  accountId: connectorIdSchema,
  runtimeProviderId: connectorIdSchema,
  runtimeDisplayName: displayNameSchema,
  sourceDisplayName: displayNameSchema,
  supportedCapabilities: z.array(capabilitySchema).max(50),
})
export type ConnectorDefinition = z.infer<typeof connectorDefinitionSchema>

/** A classified connector tool call. */
const connectorOperationSchema = z.object({
  connectorId: connectorIdSchema,
  accountId: connectorIdSchema,
  runtimeProviderId: connectorIdSchema,
  capability: capabilitySchema,
  access: z.enum(['read', 'mutation']),
  /** The names that the runtime itself gives the tool server and the tool. */
  rawServerId: trimmedText(500),
  rawOperationName: trimmedText(500),
})
export type ConnectorOperation = z.infer<typeof connectorOperationSchema>

/** Tool names that a runtime showed during a run. */
export const connectorObservationSchema = z.object({
  runtimeProviderId: connectorIdSchema,
  runId: connectorIdSchema,
  source: z.enum(['session-init', 'tool-search', 'tool-call']),
  occurredAt: offsetDateTimeSchema,
  toolNames: z.array(toolNameSchema).max(200),
})
export type ConnectorObservation = z.infer<typeof connectorObservationSchema>

/** The connection state of one connector as a runtime lists it. */
const connectorInventoryEntrySchema = z.object({
  runtimeProviderId: connectorIdSchema,
  connectorId: connectorIdSchema,
  connectionState: connectionStateSchema,
  checkedAt: offsetDateTimeSchema,
  detail: detailSchema,
})
export type ConnectorInventoryEntry = z.infer<typeof connectorInventoryEntrySchema>

const connectorCapabilityStatusSchema = z.object({
  capability: capabilitySchema,
  availableInSession: z.boolean(),
  observedToolNames: z.array(toolNameSchema).max(50),
  observedInputFields: z.array(trimmedText(200)).max(100),
  lastObservedAt: offsetDateTimeSchema.nullable(),
  lastSuccessfullyUsedAt: offsetDateTimeSchema.nullable(),
})
export type ConnectorCapabilityStatus = z.infer<typeof connectorCapabilityStatusSchema>

/** One defined connector as observed. */
export const connectorStatusEntrySchema = z.object({
  connectorId: connectorIdSchema,
  displayName: displayNameSchema,
  runtimeProviderId: connectorIdSchema,
  runtimeDisplayName: displayNameSchema,
  sourceDisplayName: displayNameSchema,
  /** The runtime lists it as reachable, or its tools were seen in the session. */
  detectedByRuntime: z.boolean(),
  connectionState: connectionStateSchema,
  connectionCheckedAt: offsetDateTimeSchema.nullable(),
  connectionDetail: detailSchema.nullable(),
  /** Which choice of the user keeps it from runs: its switches, or that its account is excluded. */
  withheldBy: z.enum(['switch', 'account']).nullish(),
  availableInSession: z.boolean(),
  lastObservedAt: offsetDateTimeSchema.nullable(),
  lastSuccessfullyUsedAt: offsetDateTimeSchema.nullable(),
  capabilities: z.array(connectorCapabilityStatusSchema).max(50),
})
export type ConnectorStatusEntry = z.infer<typeof connectorStatusEntrySchema>

/** The receipt of one connector read, written once. */
const connectorReceiptSchema = z.object({
  schemaVersion: z.literal(1),
  receiptId: connectorIdSchema,
  connectorId: connectorIdSchema,
  accountId: connectorIdSchema,
  runtimeProviderId: connectorIdSchema,
  capability: capabilitySchema,
  runId: connectorIdSchema,
  toolCallId: connectorIdSchema,
  /** A digest, never the name itself. */
  toolNameHash: hexDigestSchema,
  status: z.enum(['succeeded', 'failed', 'blocked']),
  policyVersion: connectorIdSchema,
  occurredAt: offsetDateTimeSchema,
  durationMilliseconds: countSchema,
  resultCount: countSchema.nullable(),
  evidenceHash: hexDigestSchema.nullable(),
  message: z.string().max(500),
  failure: sourceFailureSchema.optional(),
  externalAccountId: connectorIdSchema.nullish(),
  accountProviderFamily: accountProviderFamilySchema.nullish(),
  accountRole: accountRoleSchema.nullish(),
})
export type ConnectorReceipt = z.infer<typeof connectorReceiptSchema>

/** `tool`: the browser research tools of a runtime. */
const connectorRouteKindSchema = z.enum(['connector', 'tool'])
export type ConnectorRouteKind = z.infer<typeof connectorRouteKindSchema>

export const connectorCatalogRouteSchema = z.object({
  connectorId: connectorIdSchema,
  displayName: displayNameSchema,
  kind: connectorRouteKindSchema,
  runtimeProviderId: connectorIdSchema,
  runtimeDisplayName: displayNameSchema,
  sourceDisplayName: displayNameSchema,
  connectionState: connectionStateSchema,
  checkedAt: offsetDateTimeSchema,
  detail: detailSchema,
  /** The tool names or patterns through which the route is reached. */
  allowedToolPatterns: z.array(toolNameSchema).max(20),
  observedToolNames: z.array(toolNameSchema).max(200),
  identityRevisionHash: hexDigestSchema.nullable().default(null),
  accountAddress: accountAddressSchema.nullable().default(null),
})
export type ConnectorCatalogRoute = z.infer<typeof connectorCatalogRouteSchema>

/** One connector as the settings show it, per runtime provider that routes to it. */
const connectorStatusListEntrySchema = z.object({
  connectorId: connectorIdSchema,
  displayName: displayNameSchema,
  kind: connectorRouteKindSchema,
  /** Null when no runtime routes to the connector. */
  runtimeProviderId: connectorIdSchema.nullable(),
  runtimeDisplayName: displayNameSchema.nullable(),
  sourceDisplayName: displayNameSchema.nullable(),
  connectionState: connectionStateSchema,
  connectionCheckedAt: offsetDateTimeSchema.nullable(),
  enabled: z.boolean(),
  readEnabled: z.boolean(),
  writeEnabled: z.boolean(),
  nativeIntegration: z.boolean(),
  /** Distinct tool names observed on its routes. */
  discoveredToolCount: countSchema,
  availableInSession: z.boolean(),
  lastSuccessfullyUsedAt: offsetDateTimeSchema.nullable(),
  externalAccountId: connectorIdSchema.nullish(),
  resource: accountResourceSchema.nullish(),
  identityRevisionHash: hexDigestSchema.nullish(),
  accountAddress: accountAddressSchema.nullish(),
})
export type ConnectorStatusListEntry = z.infer<typeof connectorStatusListEntrySchema>

export const connectorStatusListSchema = z.object({
  checkedAt: offsetDateTimeSchema,
  entries: z.array(connectorStatusListEntrySchema).max(200),
  accounts: z
    .array(externalAccountSchema)
    .max(20)
    .default(() => []),
  /** The AI runtime providers that the workspace's work uses. */
  settingsProviderIds: z.array(connectorIdSchema).max(20).optional(),
})
export type ConnectorStatusList = z.infer<typeof connectorStatusListSchema>

/** The source that a connector reads, or null when it is no mail or calendar source. */
export function sourceAccessForConnector(entry: ConnectorStatusListEntry): SourceAccess | null {
  const access = sourceAccessSchema.safeParse({
    providerId: entry.runtimeProviderId,
    connectorId: entry.connectorId,
    resource: sourceResourceOf(entry.connectorId),
    accountId: entry.externalAccountId ?? null,
    identityRevision: entry.identityRevisionHash ?? null,
  })
  return access.data ?? null
}
