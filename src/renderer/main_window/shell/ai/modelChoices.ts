import { compareTexts } from '../../../../shared/compareTexts.ts'
import type { ModelCatalog, ReasoningOption } from '../../../../shared/records/runtimeStatus.ts'

export const selectedModel = (catalog: ModelCatalog | null, modelId: string | null) =>
  catalog?.models.find(
    (model) => modelId !== null && [model.id, model.resolvedId].includes(modelId),
  )

/** What a model can be told about its reasoning; without one, what any of them can be told. */
export function reasoningOptionsFor(
  catalog: ModelCatalog | null,
  modelId: string | null,
): ReasoningOption[] {
  if (modelId !== null) return selectedModel(catalog, modelId)?.reasoningOptions ?? []
  const all = catalog?.models.flatMap((model) => model.reasoningOptions) ?? []
  return [...new Map(all.map((option) => [option.id, option])).values()].sort(
    (a, b) => a.rank - b.rank || compareTexts(a.id, b.id),
  )
}

/** What holds whichever model the provider chooses. */
export const sharedReasoningOptions = (catalog: ModelCatalog | null) =>
  reasoningOptionsFor(catalog, null).filter(({ id }) =>
    catalog?.models.every(({ reasoningOptions }) =>
      reasoningOptions.some((each) => each.id === id),
    ),
  )
