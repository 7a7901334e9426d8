/*
 * Describes how settings are changed: those of the window, of background operation and of the AI
 * profiles and provider. Reading the window settings and hearing of background changes belong to
 * startChannels, because new pages need them first.
 */
import * as z from 'zod'
import {
  aiProfileApplyResultSchema,
  aiProfilesSchema,
  aiProfileUpdateSchema,
  aiProviderChangeSchema,
  aiProviderSwitchPreviewSchema,
  aiProviderSwitchRequestSchema,
  aiProviderSwitchResultSchema,
} from '../records/aiProfiles.ts'
import {
  backgroundOperationStateSchema,
  backgroundPreferencesSchema,
} from '../records/backgroundOperation.ts'
import { windowSettingsUpdateSchema } from '../records/windowSettings.ts'
import { event, nothing, request, saved, strictlyNothing } from './channel.ts'

/**
 * A background update may name just the preferences that change, yet it answers with the whole
 * state. Preview and switch take the same request schema, so what was previewed can be sent on
 * unchanged to be carried out.
 */
export const settingsChannels = {
  'settings.update': request(windowSettingsUpdateSchema, saved),

  'settings.background.get': request(strictlyNothing, backgroundOperationStateSchema),
  'settings.background.update': request(
    backgroundPreferencesSchema.partial(),
    backgroundOperationStateSchema,
  ),
  /** Opens the computer's own settings for applications that start at login. */
  'settings.background.loginSettings': request(
    strictlyNothing,
    z.strictObject({ opened: z.boolean() }),
  ),

  'settings.aiDefaults.get': request(nothing, aiProfilesSchema),
  'settings.aiDefaults.apply': request(aiProfileUpdateSchema, aiProfileApplyResultSchema),
  /** Counts what the switch would change. */
  'settings.aiProvider.preview': request(
    aiProviderSwitchRequestSchema,
    aiProviderSwitchPreviewSchema,
  ),
  'settings.aiProvider.switch': request(
    aiProviderSwitchRequestSchema,
    aiProviderSwitchResultSchema,
  ),
  'settings.aiProvider.changed': event(aiProviderChangeSchema),
}
