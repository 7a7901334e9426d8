import type { AiProfileSelection } from '../../../../../shared/records/aiProfiles.ts'
import { reasoningOptionsFor, selectedModel } from '../modelChoices.ts'
import { providerDisplayName } from '../providerNames.ts'
import { readModelCatalog } from '../useModelCatalog.ts'

/** A choice of AI as the user knows it. */
export async function describeSelection(selection: AiProfileSelection) {
  const { providerId, modelId, reasoningOptionId } = selection
  const catalog = await readModelCatalog(providerId)
  const model = selectedModel(catalog, modelId)
  const option = reasoningOptionsFor(catalog, model?.id ?? null).find(
    ({ id }) => id === reasoningOptionId,
  )
  return [
    providerDisplayName(providerId),
    model?.displayName ?? modelId ?? 'Automatic model',
    option?.displayName ?? reasoningOptionId ?? 'Automatic thinking effort',
  ].join(' · ')
}
