import type { RunProfile } from '../../../../shared/records/runProfiles.ts'
import type { RunEvent } from '../../../../shared/records/runs.ts'
import type { ModelCatalog } from '../../../../shared/records/runtimeStatus.ts'
import { reasoningOptions } from '../../shell/ai/modelChoices.ts'

/** The AI of a conversation's latest turn. */
export function latestRunProfile(events: readonly RunEvent[]) {
  for (const event of events.toReversed()) {
    if (event.type === 'user' && event.runProfile) return event.runProfile
    if (event.type === 'run-profile') return event.requested
  }
  return null
}

/** Another model keeps the reasoning, if it can be told the same. */
export function withModel(
  profile: RunProfile,
  catalog: ModelCatalog | null,
  modelId: string | null,
): RunProfile {
  const isOffered = reasoningOptions(catalog, modelId).some(
    ({ id }) => id === profile.reasoningOptionId,
  )
  return {
    ...profile,
    modelId,
    reasoningOptionId: isOffered ? profile.reasoningOptionId : null,
  }
}
