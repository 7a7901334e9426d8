import * as z from 'zod'
import { AiProviders } from './aiProviders.ts'
import { routineIdSchema } from './routines.ts'
import { type RunProfile, runProfileSchema } from './runProfiles.ts'
import { countSchema, recordIdSchema } from './scalars.ts'

/** The part of a run profile that the user chooses. */
const aiProfileSelectionSchema = z.strictObject({
  providerId: z.enum(AiProviders.map(({ id }) => id)),
  modelId: runProfileSchema.shape.modelId,
  reasoningOptionId: runProfileSchema.shape.reasoningOptionId,
})
export type AiProfileSelection = z.infer<typeof aiProfileSelectionSchema>

/** The AI defaults of a workspace. */
export const aiProfilesSchema = z.object({
  /** Used by all work without an override. */
  defaultProfile: runProfileSchema,
  conversationOverride: runProfileSchema.nullable(),
  backgroundOverride: runProfileSchema.nullable(),
  routines: z.array(
    z.object({
      routineId: routineIdSchema,
      title: z.string(),
      profile: runProfileSchema.nullable(),
    }),
  ),
})
export type AiProfiles = z.infer<typeof aiProfilesSchema>

export const aiProfileUpdateSchema = z.strictObject({
  defaultProfile: aiProfileSelectionSchema,
  conversationOverride: aiProfileSelectionSchema.nullable(),
  backgroundOverride: aiProfileSelectionSchema.nullable(),
  routineOverrides: z
    .array(
      z.strictObject({
        routineId: routineIdSchema,
        profile: aiProfileSelectionSchema.nullable(),
      }),
    )
    .max(routineIdSchema.options.length)
    .refine(
      (overrides) => new Set(overrides.map(({ routineId }) => routineId)).size === overrides.length,
      'Routine overrides must be unique',
    ),
})
export type AiProfileUpdate = z.infer<typeof aiProfileUpdateSchema>

export const aiProfileApplyResultSchema = z.object({
  state: aiProfilesSchema,
  /** Everything else was saved all the same. */
  failedRoutineIds: z.array(routineIdSchema),
})
export type AiProfileApplyResult = z.infer<typeof aiProfileApplyResultSchema>

/** Moves all work of the workspace to one selection. */
export const aiProviderSwitchRequestSchema = z.strictObject({
  workspaceId: recordIdSchema,
  profile: aiProfileSelectionSchema,
})
export type AiProviderSwitchRequest = z.infer<typeof aiProviderSwitchRequestSchema>

export const aiProviderSwitchPreviewSchema = z.object({
  /** Conversations whose run profile differs from the selection. */
  conversationCount: countSchema,
})
export type AiProviderSwitchPreview = z.infer<typeof aiProviderSwitchPreviewSchema>

export const aiProviderSwitchResultSchema = aiProfileApplyResultSchema.extend({
  updatedConversationCount: countSchema,
  failedConversationCount: countSchema,
})
export type AiProviderSwitchResult = z.infer<typeof aiProviderSwitchResultSchema>

/** Tells the window that a switch has happened. */
export const aiProviderChangeSchema = z.strictObject({
  workspaceId: recordIdSchema,
  state: aiProfilesSchema,
})
export type AiProviderChange = z.infer<typeof aiProviderChangeSchema>

type Selected = Pick<RunProfile, keyof AiProfileSelection>

/** Whether two profiles stand for the same choice of the user, whatever the account. */
export function sameAiProfileSelection(a: Selected, b: Selected) {
  return (
    a.providerId === b.providerId &&
    a.modelId === b.modelId &&
    a.reasoningOptionId === b.reasoningOptionId
  )
}
