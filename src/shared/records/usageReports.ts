/*
 * Defines one usage event as a strict record: an unknown key is refused, not dropped. Names,
 * features, platforms and outcomes come from fixed lists, and the version must be a token of at
 * most 80 characters, so no field has room for a sentence.
 */
import * as z from 'zod'
import { utcDateTimeSchema } from './scalars.ts'

export const usageEventNameSchema = z.enum([
  'interaction',
  'setup.started',
  'setup.submitted',
  'setup.history-completed',
  'result.completed',
  'result.viewed',
  'feature.outcome',
  'reporting.dropped',
])
export type UsageEventName = z.infer<typeof usageEventNameSchema>

export const usageFeatureSchema = z.enum([
  'conversations',
  'briefings.daily',
  'working-picture',
  'memory.import',
  'conversations.import',
  'email.triage',
  'setup',
  'application',
])
export type UsageFeature = z.infer<typeof usageFeatureSchema>

/**
 * An event from another platform, such as `linux`, fails validation as a whole.
 */
export const reportedPlatformSchema = z.enum(['darwin', 'win32'])

/** Counts a use of a feature, and says nothing of its content. */
export const usageEventSchema = z.strictObject({
  id: z.uuid(),
  occurredAt: utcDateTimeSchema,
  name: usageEventNameSchema,
  appVersion: z.string().regex(/^[A-Za-z0-9.+_-]{1,80}$/),
  platform: reportedPlatformSchema,
  /** `alpha`: an installed package. */
  build: z.enum(['alpha', 'development', 'test']),
  feature: usageFeatureSchema.optional(),
  outcome: z.enum(['completed', 'partial', 'failed']).optional(),
  mode: z.enum(['interactive', 'background']).optional(),
  failure: z
    .enum([
      'authentication',
      'permission',
      'rate-limit',
      'timeout',
      'unavailable',
      'invalid-output',
      'incomplete',
      'unknown',
    ])
    .optional(),
  /** How many occurrences the event stands for. */
  count: z.int().min(1).max(100_000).default(1),
})
/**
 * This is the type after parsing, so `count` is a required number: an event sent without one comes
 * out with 1.
 */
export type UsageEvent = z.infer<typeof usageEventSchema>
