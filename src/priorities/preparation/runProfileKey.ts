import type { RunProfile } from '../../shared/records/runProfiles.ts'

/** The same for the same AI and account. */
export function runProfileKey(profile: RunProfile) {
  const { providerId, connectionId, accountScope, modelId, reasoningOptionId } = profile
  return [providerId, connectionId ?? null, accountScope ?? null, modelId, reasoningOptionId]
}
