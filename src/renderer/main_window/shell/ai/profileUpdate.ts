/*
 * Reduces run profiles to the selections that a save request carries. `profileUpdate` passes the
 * default, both overrides and the profile of each routine through `selectionOf`, so a single
 * unknown provider among them makes the whole request throw instead of being sent in part.
 */
import type {
  AiProfileSelection,
  AiProfiles,
  AiProfileUpdate,
} from '../../../../shared/records/aiProfiles.ts'
import { findProvider } from '../../../../shared/records/aiProviders.ts'
import type { RunProfile } from '../../../../shared/records/runProfiles.ts'

/** Only what the user chooses of a profile: its account follows from that. */
export function selectionOf({
  providerId,
  modelId,
  reasoningOptionId,
}: RunProfile): AiProfileSelection {
  const provider = findProvider(providerId)
  if (!provider) throw new Error(`There is no AI provider "${providerId}".`)
  return { providerId: provider.id, modelId, reasoningOptionId }
}

/** The request that saves these profiles. */
export function profileUpdate(profiles: AiProfiles): AiProfileUpdate {
  // Null stays null, which is how the request says that an activity uses what it inherits.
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
