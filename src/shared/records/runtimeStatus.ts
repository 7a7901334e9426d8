import * as z from 'zod'
import { countSchema, offsetDateTimeSchema, recordIdSchema } from './scalars.ts'
import { trimmedText } from './trimmedText.ts'

export const runtimeHealthSchema = z.object({
  status: z.enum(['healthy', 'degraded', 'unavailable']),
  code: z.enum([
    'ready',
    'missing-executable',
    'unsupported-version',
    'unauthenticated',
    'usage-exhausted',
    'network',
    'provider',
    'crashed',
  ]),
  /** What the user is told. */
  message: z.string(),
  executablePath: z.string().nullable(),
  version: z.string().nullable(),
  checkedAt: offsetDateTimeSchema,
})
export type RuntimeHealth = z.infer<typeof runtimeHealthSchema>

/** One runtime as the settings show it. */
export const runtimeDescriptorSchema = z.object({
  schemaVersion: z.literal(1),
  providerId: recordIdSchema,
  runtimeDisplayName: z.string().min(1).max(120),
  health: runtimeHealthSchema,
  canChooseExecutable: z.boolean(),
  canSignOut: z.boolean(),
  canSwitchAccount: z.boolean(),
})
export type RuntimeDescriptor = z.infer<typeof runtimeDescriptorSchema>

const runtimeCapabilitiesSchema = z.object({
  streaming: z.boolean(),
  cancellation: z.boolean(),
  resume: z.boolean(),
  maxConcurrentRuns: z.int().min(1).max(32),
  modelSelection: z.boolean(),
  reasoningSelection: z.boolean(),
  /** Tool names */
  tools: z.array(z.string()),
  /** Connector ids */
  connectors: z.array(z.string()),
})
export type RuntimeCapabilities = z.infer<typeof runtimeCapabilitiesSchema>

const reasoningOptionSchema = z.object({
  id: trimmedText(100),
  displayName: trimmedText(100),
  description: trimmedText(240),
  /** From the lightest reasoning, 0, to the heaviest. */
  rank: countSchema,
})
export type ReasoningOption = z.infer<typeof reasoningOptionSchema>

export const modelCatalogEntrySchema = z.object({
  id: trimmedText(200),
  /** The concrete model behind an alias. */
  resolvedId: trimmedText(200).nullable(),
  displayName: trimmedText(120),
  description: trimmedText(300),
  reasoningOptions: z.array(reasoningOptionSchema).max(10),
})
export type ModelCatalogEntry = z.infer<typeof modelCatalogEntrySchema>

const catalogFields = {
  schemaVersion: z.literal(1),
  providerId: trimmedText(100),
  providerDisplayName: trimmedText(100),
  status: z.enum(['ready', 'unavailable']),
  /** Why the catalog is unavailable. */
  message: z.string().max(500).nullable(),
  generatedAt: offsetDateTimeSchema,
}

export const modelCatalogSchema = z.object({
  ...catalogFields,
  models: z.array(modelCatalogEntrySchema).max(100),
})
export type ModelCatalog = z.infer<typeof modelCatalogSchema>

export const skillCatalogEntrySchema = z.object({
  id: trimmedText(200),
  displayName: trimmedText(200),
  description: trimmedText(500, 0),
  argumentHint: trimmedText(200, 0),
  aliases: z.array(trimmedText(200)).max(20),
})
export type SkillCatalogEntry = z.infer<typeof skillCatalogEntrySchema>

export const skillCatalogSchema = z.object({
  ...catalogFields,
  skills: z.array(skillCatalogEntrySchema).max(500),
})
export type SkillCatalog = z.infer<typeof skillCatalogSchema>

const percentageSchema = z.number().min(0).max(100)
const amountSchema = z.number().min(0).nullable()

/** One allowance window of the provider's plan. */
const usageWindowSchema = z.object({
  id: trimmedText(120),
  label: trimmedText(120),
  scope: z.enum(['account', 'model', 'application']),
  /** The share of the window used. */
  utilization: percentageSchema.nullable(),
  resetsAt: offsetDateTimeSchema.nullable(),
  /** The window that the screens show first. */
  primary: z.boolean(),
})
export type UsageWindow = z.infer<typeof usageWindowSchema>

/** Paid usage beyond the plan. */
const extraUsageSchema = z.object({
  enabled: z.boolean(),
  currency: trimmedText(12).nullable(),
  used: amountSchema,
  limit: amountSchema,
  utilization: percentageSchema.nullable(),
})
export type ExtraUsage = z.infer<typeof extraUsageSchema>

const usageAttributionItemSchema = z.object({
  kind: z.enum(['behavior', 'agent', 'skill', 'plugin', 'connector']),
  label: trimmedText(160),
  /** Its share of the period's use. */
  utilization: percentageSchema,
  count: countSchema.nullable(),
})
export type UsageAttributionItem = z.infer<typeof usageAttributionItemSchema>

/** The use on this device in the last 24 hours or 7 days. */
export const usageAttributionSchema = z.object({
  id: z.enum(['day', 'week']),
  label: trimmedText(80),
  requestCount: countSchema,
  sessionCount: countSchema,
  items: z.array(usageAttributionItemSchema).max(500),
})
export type UsageAttribution = z.infer<typeof usageAttributionSchema>

export const usageReportSchema = z.object({
  schemaVersion: z.literal(1),
  providerId: recordIdSchema,
  providerDisplayName: trimmedText(100),
  /** `unsupported`: the runtime offers no usage figures; `unavailable`: it offers but gave none. */
  status: z.enum(['ready', 'unsupported', 'unavailable']),
  message: trimmedText(500, 0).nullable(),
  /** The name of the user's plan. */
  subscriptionLabel: trimmedText(120).nullable(),
  windows: z.array(usageWindowSchema).max(100),
  extraUsage: extraUsageSchema.nullable(),
  attribution: z.array(usageAttributionSchema).max(2),
  generatedAt: offsetDateTimeSchema,
  experimental: z.boolean(),
})
export type UsageReport = z.infer<typeof usageReportSchema>

/** A sign-in to a runtime that the user completes in the browser. */
export const browserSessionStateSchema = z.object({
  /** Null while no sign-in is in progress. */
  sessionId: z.string().nullable(),
  phase: z.enum(['idle', 'starting', 'waiting', 'browser-unavailable']),
  /** There is a page to open, or its address to copy. */
  canOpen: z.boolean(),
})
export type BrowserSessionState = z.infer<typeof browserSessionStateSchema>
