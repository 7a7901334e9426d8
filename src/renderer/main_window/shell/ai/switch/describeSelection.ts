/*
 * Puts a selection into words by looking up its ids in the provider's model catalog. Model and
 * effort each fall back from the display name to the bare id, and to an "Automatic" text when
 * nothing was chosen.
 */
import type { AiProfileSelection } from '../../../../../shared/records/aiProfiles.ts'
import { providerDisplayName } from '../../../../../shared/records/aiProviders.ts'
import { reasoningOptions, selectedModel } from '../modelChoices.ts'
import { readModelCatalog } from '../useModelCatalog.ts'

/** A choice of AI as the user knows it. */
export async function describeSelection(selection: AiProfileSelection) {
  const { providerId, modelId, reasoningOptionId } = selection
  const catalog = await readModelCatalog(providerId)
  const model = selectedModel(catalog, modelId)
  // When the model isn't found, this searches the options of all models, so an effort chosen along
  // with an automatic model still gets its name.
  const option = reasoningOptions(catalog, modelId).find(({ id }) => id === reasoningOptionId)
  return [
    providerDisplayName(providerId),
    model?.displayName ?? modelId ?? 'Automatic model',
    option?.displayName ?? reasoningOptionId ?? 'Automatic thinking effort',
  ].join(' · ')
}
