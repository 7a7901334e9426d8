import { compareTexts } from '../../../../shared/compareTexts.ts'
import type { ModelCatalog, ReasoningOption } from '../../../../shared/records/runtimeStatus.ts'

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

/** What holds whichever model the provider chooses. */
export const sharedReasoningOptions = (catalog: ModelCatalog | null) =>
  reasoningOptions(catalog, null).filter(({ id }) =>
    catalog?.models.every((model) => model.reasoningOptions.some((option) => option.id === id)),
  )
