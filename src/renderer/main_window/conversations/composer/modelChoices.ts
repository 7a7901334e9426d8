import { compareTexts } from '../../../../shared/compareTexts.ts'
import type { RunProfile } from '../../../../shared/records/runProfiles.ts'
import type { RunEvent } from '../../../../shared/records/runs.ts'
import type { ModelCatalog, ReasoningOption } from '../../../../shared/records/runtimeStatus.ts'

/** The AI of a conversation's latest turn. */
export function latestRunProfile(events: readonly RunEvent[]) {
  for (const event of events.toReversed()) {
    if (event.type === 'user' && event.runProfile) return event.runProfile
    if (event.type === 'run-profile') return event.requested
  }
  return null
}

export const selectedModel = (catalog: ModelCatalog | null, modelId: string | null) =>
  catalog?.models.find(
    (model) => modelId !== null && [model.id, model.resolvedId].includes(modelId),
  )

/** What a model can be told about its reasoning; without one, what any of them can be told. */
export function reasoningOptions(
  catalog: ModelCatalog | null,
  modelId: string | null,
): ReasoningOption[] {
  const model = selectedModel(catalog, modelId)
  if (model) return model.reasoningOptions
  const all = catalog?.models.flatMap((each) => each.reasoningOptions) ?? []
  return [...new Map(all.map((option) => [option.id, option])).values()].sort(
    (a, b) => a.rank - b.rank || compareTexts(a.id, b.id),
  )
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
