/*
 * Defines the shapes in which external accounts are described, chosen by the user and handed to a
 * run. The account record carries its connector routes and current state, while the preferences
 * keep the user's choices separately, joined to it by `externalAccountId`. An update names one
 * account and the choices to make for it, and a run gets a reduced form without address, identity
 * or connection state. The objects are strict, so an unknown key fails the parse instead of being
 * dropped.
 */
import * as z from 'zod'
import {
  emailAddressSchema,
  hexDigestSchema,
  offsetDateTimeSchema,
  recordIdSchema,
} from './scalars.ts'
import { trimmedText } from './trimmedText.ts'

export const accountProviderFamilySchema = z.enum(['google-workspace', 'microsoft-365'])
export type AccountProviderFamily = z.infer<typeof accountProviderFamilySchema>

export const accountResourceSchema = z.enum(['mail', 'calendar', 'files', 'chat'])
export type AccountResource = z.infer<typeof accountResourceSchema>

/**
 * Having no role is a value of its own, not null, so an update can tell `unassigned` from a role
 * that was left out.
 */
export const accountRoleSchema = z.enum(['unassigned', 'work', 'personal'])
export type AccountRole = z.infer<typeof accountRoleSchema>

const accountIdentityStateSchema = z.enum(['verified', 'unverified', 'changed', 'unavailable'])
export type AccountIdentityState = z.infer<typeof accountIdentityStateSchema>

export const connectionStateSchema = z.enum([
  'connected',
  'authentication-required',
  'unavailable',
  'unknown',
])
export type ConnectionState = z.infer<typeof connectionStateSchema>

/**
 * Adds a length limit to the shared address check. An account without a known address holds null,
 * as an empty string is no valid address.
 */
export const accountAddressSchema = emailAddressSchema.max(320)

/** One connector route of an account. */
const externalAccountResourceSchema = z.strictObject({
  connectorId: recordIdSchema,
  resource: accountResourceSchema,
  displayName: trimmedText(120),
  /** The connector's switch in the workspace policy. */
  enabled: z.boolean(),
  readEnabled: z.boolean(),
  writeEnabled: z.boolean(),
  connectionState: connectionStateSchema,
  /** The runtime offered the route's tools in the current session. */
  availableInSession: z.boolean(),
  lastSuccessfullyUsedAt: offsetDateTimeSchema.nullable(),
})
/**
 * Connection state, session availability and last use also stand on the account itself. The
 * schemas do not tie the two levels together, so code that changes one must see to the other.
 */
export type ExternalAccountResource = z.infer<typeof externalAccountResourceSchema>

/** One account as the workspace sees it. */
export const externalAccountSchema = z.strictObject({
  schemaVersion: z.literal(1),
  externalAccountId: recordIdSchema,
  runtimeProviderId: recordIdSchema,
  providerFamily: accountProviderFamilySchema,
  displayName: trimmedText(120),
  identityState: accountIdentityStateSchema,
  accountAddress: accountAddressSchema.nullable(),
  identityRevisionHash: hexDigestSchema.nullable(),
  /** The account takes part in the workspace's work. */
  included: z.boolean().default(true),
  role: accountRoleSchema,
  primary: z.boolean(),
  secondary: z.boolean(),
  primarySelectionRequired: z.boolean(),
  connectionState: connectionStateSchema,
  availableInSession: z.boolean(),
  lastSuccessfullyUsedAt: offsetDateTimeSchema.nullable(),
  resources: z.array(externalAccountResourceSchema).min(1).max(20),
})
export type ExternalAccount = z.infer<typeof externalAccountSchema>

/** The user's choice about one account. */
const externalAccountPreferenceEntrySchema = z.strictObject({
  externalAccountId: recordIdSchema,
  /** The same account's entry under another id, whose inclusion and role this one follows. */
  preferenceAccountId: recordIdSchema.nullable().default(null),
  included: z.boolean().default(true),
  role: accountRoleSchema,
  /** The identity that the user confirmed or that was first seen. */
  confirmedIdentityRevisionHash: hexDigestSchema.nullable(),
})
/**
 * This is the type after parsing: `included` and `preferenceAccountId` are present here even when
 * the input lacked them, since the defaults fill in true and null.
 */
export type ExternalAccountPreferenceEntry = z.infer<typeof externalAccountPreferenceEntrySchema>

/**
 * Nothing here compares the entries: the parse accepts two with the same id, or a primary id that
 * no entry has.
 */
export const externalAccountPreferencesSchema = z.strictObject({
  schemaVersion: z.literal(1),
  workspaceId: recordIdSchema,
  primaryExternalAccountId: recordIdSchema.nullable(),
  includeNewAccounts: z.boolean().default(true),
  accounts: z.array(externalAccountPreferenceEntrySchema).max(60),
})
export type ExternalAccountPreferences = z.infer<typeof externalAccountPreferencesSchema>

/**
 * Builds a new object with its own `accounts` array at each call, so workspaces share no list. The
 * id is not parsed here, and `includeNewAccounts` must be spelled out because no schema default
 * runs.
 */
export const defaultExternalAccountPreferences = (
  workspaceId: string,
): ExternalAccountPreferences => ({
  schemaVersion: 1,
  workspaceId,
  primaryExternalAccountId: null,
  includeNewAccounts: true,
  accounts: [],
})

/**
 * The choices are optional without defaults, so an omitted one stays distinct from false: `{
 * externalAccountId, role: 'work' }` parses without `included`, where a preference entry would get
 * true.
 */
export const externalAccountPreferenceUpdateSchema = z.strictObject({
  externalAccountId: recordIdSchema,
  included: z.boolean().optional(),
  role: accountRoleSchema.optional(),
  makePrimary: z.boolean().optional(),
  /** Confirms the account's current identity revision. */
  confirmIdentity: z.boolean().optional(),
})
export type ExternalAccountPreferenceUpdate = z.infer<typeof externalAccountPreferenceUpdateSchema>

/** An account as handed to one run. */
export const runExternalAccountSchema = z.strictObject({
  externalAccountId: recordIdSchema,
  providerFamily: accountProviderFamilySchema,
  role: accountRoleSchema,
  primary: z.boolean(),
  resources: z.array(accountResourceSchema).min(1).max(20),
})
/**
 * Resources are only kinds here, not routes with their switches. The list may hold 20 although
 * there are four kinds, so repeated kinds pass.
 */
export type RunExternalAccount = z.infer<typeof runExternalAccountSchema>
