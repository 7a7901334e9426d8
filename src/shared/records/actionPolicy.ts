import * as z from 'zod'
import { accountProviderFamilySchema, accountRoleSchema } from './externalAccounts.ts'
import { defaultLocalToolSettings, localToolSettingsSchema } from './localTools.ts'
import { countSchema, hexDigestSchema, offsetDateTimeSchema, recordIdSchema } from './scalars.ts'

/** One connector action before it runs. */
export const actionIntentSchema = z.object({
  schemaVersion: z.literal(1),
  capability: z.string().min(1),
  connectorId: recordIdSchema,
  accountId: recordIdSchema,
  /** The lower-cased recipient and attendee addresses of the call. */
  targets: z.array(z.string()),
  /** The tool call's input. */
  parameters: z.record(z.string(), z.unknown()),
  /** The policy that decided it. */
  policyVersion: recordIdSchema,
  runId: recordIdSchema,
  toolCallId: recordIdSchema,
  idempotencyFingerprint: hexDigestSchema,
})
export type ActionIntent = z.infer<typeof actionIntentSchema>

/** The outcome of one connector action, written once. */
export const actionReceiptSchema = z.object({
  schemaVersion: z.literal(1),
  receiptId: recordIdSchema,
  /** The intent's `idempotencyFingerprint`. */
  intentFingerprint: hexDigestSchema,
  status: z.enum(['succeeded', 'failed', 'blocked', 'uncertain', 'compensated']),
  /** The provider's id of what the action made or changed. */
  providerOperationId: z.string().nullable(),
  evidenceHash: hexDigestSchema.nullable(),
  /** Whether a later check found the effect of an uncertain action. */
  reconciliationState: z.enum(['not-needed', 'pending', 'confirmed', 'not-found', 'inconclusive']),
  policyVersion: recordIdSchema,
  occurredAt: offsetDateTimeSchema,
  message: z.string(),
  externalAccountId: recordIdSchema.nullish(),
  accountProviderFamily: accountProviderFamilySchema.nullish(),
  accountRole: accountRoleSchema.nullish(),
})
export type ActionReceipt = z.infer<typeof actionReceiptSchema>

/** What a connector call was decided by, in the order of judging. */
export type PolicyRule =
  | 'unrecognized-connector-tool'
  /** The run's mode reads and never changes anything. */
  | 'obligation-capture-read-only'
  | 'email-triage-read-only'
  | 'calendar-refresh-read-only'
  | 'linkedin-review-read-only'
  | 'account-identity-read-only'
  | 'daily-briefing-read-only'
  | 'connector-operation-unmapped'
  | 'connector-disabled'
  | 'connector-read-disabled'
  | 'connector-write-disabled'
  | 'account-excluded'
  | 'account-identity-changed'
  | 'duplicate-success'
  | 'global-pause'
  | 'connector-paused'
  | 'capability-paused'
  | 'account-not-authorized'
  | 'capability-not-enabled'
  | 'financial-actions-disabled'
  | 'anomaly-circuit-breaker'
  | 'communication-daily-limit'
  | 'calendar-daily-limit'
  | 'target-not-authorized'
  | 'action-already-reserved'
  | 'routine-read-budget-reached'
  /** The call is allowed. */
  | 'standing-authority'

/** The user's switches for one connector. */
export const connectorAuthoritySchema = z.object({
  connectorId: recordIdSchema,
  enabled: z.boolean(),
  readEnabled: z.boolean(),
  writeEnabled: z.boolean(),
})
export type ConnectorAuthority = z.infer<typeof connectorAuthoritySchema>

/** The user's standing authority in one workspace. */
export const workspacePolicySchema = z.object({
  schemaVersion: z.literal(1),
  /** Every change gives the policy a new version. */
  version: recordIdSchema,
  /** Folders in which the local computer tools may work. */
  authorizedRoots: z.array(z.string()),
  authorizedAccounts: z.array(recordIdSchema),
  enabledCapabilities: z.array(z.string()),
  allowedRecipients: z.array(z.string()),
  /** Without a leading at sign. */
  allowedDomains: z.array(z.string()),
  communicationDailyLimit: countSchema.default(50),
  calendarMutationDailyLimit: countSchema.default(25),
  trashRetentionDays: z.int().min(1).max(365).default(30),
  financialActionsEnabled: z.boolean().default(false),
  globalPaused: z.boolean().default(false),
  pausedConnectors: z.array(recordIdSchema).default(() => []),
  pausedCapabilities: z.array(z.string()).default(() => []),
  connectorAuthorities: z
    .array(connectorAuthoritySchema)
    .max(200)
    .default(() => []),
  /** Recent anomalies at or above which every action is refused. */
  anomalyThreshold: z.int().min(1).default(10),
  memoryMaintenance: z
    .object({
      mode: z.enum(['observe', 'maintain', 'autonomous']),
      paused: z.boolean(),
      runOnOpen: z.boolean(),
      runOnChange: z.boolean(),
    })
    .default({ mode: 'autonomous', paused: false, runOnOpen: true, runOnChange: true }),
  localTools: localToolSettingsSchema.default(defaultLocalToolSettings),
  /** When this version took effect. */
  validFrom: offsetDateTimeSchema,
})
export type WorkspacePolicy = z.infer<typeof workspacePolicySchema>
