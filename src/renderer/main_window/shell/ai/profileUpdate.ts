import {
  type AiProfileSelection,
  type AiProfiles,
  type AiProfileUpdate,
  aiProfileSelectionSchema,
} from '../../../../shared/records/aiProfiles.ts'
import type { RunProfile } from '../../../../shared/records/runProfiles.ts'

/** Only what the user chooses of a profile: its account follows from that. */
export function selectionOf({
  providerId,
  modelId,
  reasoningOptionId,
}: RunProfile): AiProfileSelection {
  return aiProfileSelectionSchema.parse({ providerId, modelId, reasoningOptionId })
}

/** The request that saves these profiles. */
export function profileUpdate(profiles: AiProfiles): AiProfileUpdate {
  const override = (profile: RunProfile | null) => profile && selectionOf(profile)
  return {
    defaultProfile: selectionOf(profiles.defaultProfile),
    conversationOverride: override(profiles.conversationOverride),
    backgroundOverride: override(profiles.backgroundOverride),
    routineOverrides: profiles.routines.map(({ routineId, profile }) => ({
      routineId,
      profile: override(profile),
    })),
  }
}
