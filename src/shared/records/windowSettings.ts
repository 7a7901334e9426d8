import * as z from 'zod'
import { conversationLibraryPreferencesSchema } from './conversationArrangement.ts'
import { legalAcceptanceSchema } from './legal.ts'
import { runProfileSchema } from './runProfiles.ts'
import { countSchema } from './scalars.ts'

export const themeFamilySchema = z.enum(['cartography', 'mission-control'])
export type ThemeFamily = z.infer<typeof themeFamilySchema>

export const appearanceSchema = z.enum(['system', 'light', 'dark'])
export type Appearance = z.infer<typeof appearanceSchema>

const executablePathSchema = z.string().nullable()
const executablePathsSchema = z.record(z.string(), executablePathSchema)

/** The settings that the window uses. */
export const windowSettingsSchema = z.object({
  themeFamily: themeFamilySchema,
  appearance: appearanceSchema,
  onboardingStep: countSchema,
  onboardingComplete: z.boolean(),
  legalAcceptance: legalAcceptanceSchema.nullable(),
  /** The chosen path of the first provider's command-line agent. */
  claudeExecutablePath: executablePathSchema,
  /** By provider. */
  runtimeExecutablePaths: executablePathsSchema.default({}),
  selectedRuntimeProviderId: z.string().default('anthropic'),
  backgroundDefaultProfile: runProfileSchema.optional(),
  conversationDefaultProfile: runProfileSchema,
  conversationLibraryPreferences: conversationLibraryPreferencesSchema,
})
export type WindowSettings = z.infer<typeof windowSettingsSchema>

/** Each field that is present is changed. */
export const windowSettingsUpdateSchema = windowSettingsSchema
  .omit({ legalAcceptance: true })
  .extend({
    // The page may only forget a program: another one comes from the dialog that the user sees.
    claudeExecutablePath: z.null(),
    // Without the defaults above: an absent field must stay as it was.
    runtimeExecutablePaths: z.record(z.string(), z.null()),
    selectedRuntimeProviderId: z.enum(['anthropic', 'openai']),
  })
  .partial()
export type WindowSettingsUpdate = z.infer<typeof windowSettingsUpdateSchema>
