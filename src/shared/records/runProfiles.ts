import * as z from 'zod'
import { countSchema, recordIdSchema, utcDateTimeSchema } from './scalars.ts'
import { trimmedText } from './trimmedText.ts'

/** Null when the runtime did not report the count. */
const reportedCountSchema = countSchema.nullable()

export const tokenUsageSchema = z.strictObject({
  /** Every input token, those read from and written to the prompt cache included. */
  inputTokens: reportedCountSchema,
  outputTokens: reportedCountSchema,
  cachedInputTokens: reportedCountSchema,
  cacheWriteInputTokens: reportedCountSchema,
  reasoningTokens: reportedCountSchema,
  /** How the counts were formed: summed over models, the overall figure, or a thread's growth. */
  scope: z.enum(['query', 'main-loop', 'thread-delta']),
  coverage: z.enum(['complete', 'partial']),
})
export type TokenUsage = z.infer<typeof tokenUsageSchema>

export const emptyTokenUsage: Readonly<Omit<TokenUsage, 'scope' | 'coverage'>> = {
  inputTokens: null,
  outputTokens: null,
  cachedInputTokens: null,
  cacheWriteInputTokens: null,
  reasoningTokens: null,
}

export const runModeSchema = z.enum([
  'communication-preview',
  'interactive',
  'import-review',
  'health-adjudication',
  'library-analysis',
  'obligation-intent',
  'obligation-capture',
  'account-identity',
  'routine',
  'daily-briefing',
  'linkedin-review',
  'linkedin-content-review',
  'email-triage',
  'calendar-refresh',
  'email-draft-save',
])
export type RunMode = z.infer<typeof runModeSchema>

/** What AI usage is attributed to: the run modes, and the stages of routine work. */
export const usageStageSchema = z.enum([
  ...runModeSchema.options,
  'mail-scan',
  'mail-read',
  'classification',
  'draft',
  'weekly-review',
  'monthly-review',
])
export type UsageStage = z.infer<typeof usageStageSchema>

export const usageContextSchema = z.strictObject({
  stage: usageStageSchema,
  /** 0 for the first attempt, higher for each repair. */
  attempt: z.int().min(0).max(1000).default(0),
})
export type UsageContext = z.infer<typeof usageContextSchema>

export const runProfileSchema = z.object({
  providerId: trimmedText(100),
  connectionId: recordIdSchema.optional(),
  /** The signed-in runtime account; absent while the profile is not yet bound to one. */
  accountScope: recordIdSchema.optional(),
  /** Null for the provider's default model. */
  modelId: trimmedText(200).nullable(),
  /** Null for automatic reasoning. */
  reasoningOptionId: trimmedText(100).nullable(),
})
export type RunProfile = z.infer<typeof runProfileSchema>

/** The provider's own choice of model and reasoning. */
export function defaultRunProfile(providerId: string): RunProfile {
  return { providerId, modelId: null, reasoningOptionId: null }
}

export const runConfigurationSchema = z.object({
  requested: runProfileSchema,
  effective: runProfileSchema,
  /** Why the effective profile differs from the requested one; null when it does not. */
  fallbackReason: z.string().max(500).nullable(),
})
export type RunConfiguration = z.infer<typeof runConfigurationSchema>

const thumbnailSideSchema = z.int().min(1).max(128)

export const contextAttachmentSchema = z.object({
  id: recordIdSchema,
  kind: z.enum(['memory', 'file', 'folder']),
  label: trimmedText(240),
  detail: trimmedText(500),
  presentation: z
    .enum([
      'image',
      'pdf',
      'audio',
      'video',
      'document',
      'spreadsheet',
      'presentation',
      'email',
      'text',
    ])
    .optional(),
  thumbnail: z
    .object({
      dataUrl: z
        .string()
        .max(100_000)
        .regex(/^data:image\/png;base64,[A-Za-z0-9+/]+=*$/),
      width: thumbnailSideSchema,
      height: thumbnailSideSchema,
    })
    .optional(),
})
export type ContextAttachment = z.infer<typeof contextAttachmentSchema>

/** A profile that can run: it names the runtime connection and its signed-in account. */
export const boundRunProfileSchema = runProfileSchema.extend({
  connectionId: recordIdSchema,
  accountScope: recordIdSchema,
})

const nonEmptyText = z.string().min(1)

/** The runtime identity to which a routine occurrence's work is bound. */
export const runtimeBindingSchema = z
  .strictObject({
    selection: runProfileSchema,
    profile: boundRunProfileSchema,
    observedAt: utcDateTimeSchema,
    recoverySource: z
      .strictObject({
        occurrenceId: nonEmptyText,
        scope: z.string().min(1).max(8000),
        workIds: z.array(nonEmptyText).min(1).max(100),
        roots: z
          .array(z.strictObject({ id: nonEmptyText, generation: countSchema }))
          .min(1)
          .max(10),
      })
      .optional(),
  })
  .refine(
    ({ selection, profile }) => compatibleRunProfiles(selection, profile),
    'Runtime binding cannot substitute the selected provider, account or model.',
  )
export type RuntimeBinding = z.infer<typeof runtimeBindingSchema>

/** Asks the routine store to bind the profile to every work record of an occurrence. */
export const runtimeAdmissionBindingSchema = z.strictObject({
  workspaceId: nonEmptyText,
  occurrenceId: nonEmptyText,
  generation: countSchema,
  /** The occurrence's dispatch turn. */
  turn: countSchema,
  executionToken: nonEmptyText,
  profile: boundRunProfileSchema,
  observedAt: utcDateTimeSchema,
  owners: z
    .array(z.strictObject({ id: nonEmptyText, generation: countSchema, revision: countSchema }))
    .min(1)
    .max(110)
    .refine((owners) => new Set(owners.map(({ id }) => id)).size === owners.length),
})
export type RuntimeAdmissionBinding = z.infer<typeof runtimeAdmissionBindingSchema>

type OptionalProfile = RunProfile | null | undefined

export function sameRunProfile(a: OptionalProfile, b: OptionalProfile) {
  return compatibleRunProfiles(a, b) && a?.accountScope === b?.accountScope
}

/** As `sameRunProfile`, but a profile not yet bound to an account fits any account. */
export function compatibleRunProfiles(a: OptionalProfile, b: OptionalProfile) {
  if (!a || !b) return !a && !b
  return (
    a.providerId === b.providerId &&
    a.connectionId === b.connectionId &&
    a.modelId === b.modelId &&
    a.reasoningOptionId === b.reasoningOptionId &&
    (!a.accountScope || !b.accountScope || a.accountScope === b.accountScope)
  )
}
