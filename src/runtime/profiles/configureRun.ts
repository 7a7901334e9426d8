/*
 * Turns a requested profile into the one a run can use, keeping both side by side with a reason
 * when they differ. A request that names neither model nor reasoning option skips the catalog;
 * others are matched against it. Unavailable choices produce a returned reason and not an
 * exception, so callers that need strictness must look at `fallbackReason`.
 */
import {
  defaultRunProfile,
  type RunConfiguration,
  type RunProfile,
} from '../../shared/records/runProfiles.ts'
import type { ModelCatalog } from '../../shared/records/runtimeStatus.ts'
import type { RuntimeRegistry } from '../registry/RuntimeRegistry.ts'

/** What a run with the chosen profile really works with, for the provider's models come and go. */
export async function configureRun(
  registry: Pick<RuntimeRegistry, 'connection'>,
  requested: RunProfile,
  workspacePath: string,
): Promise<RunConfiguration> {
  const { runtime } = registry.connection(requested)
  // The provider's own choice is always there.
  if (!requested.modelId && !requested.reasoningOptionId) {
    return { requested, effective: requested, fallbackReason: null }
  }
  return resolveRunProfile(await runtime.inspectModelCatalog(workspacePath), requested)
}

/** What the catalog lacks is left to the provider, with a reason for the user. */
export function resolveRunProfile(catalog: ModelCatalog, requested: RunProfile): RunConfiguration {
  const { modelId, reasoningOptionId } = requested
  // `chosen` is spread last, so its fields win, while `requested` is passed through unchanged for
  // comparison.
  const configure = (
    chosen: Pick<RunProfile, 'modelId' | 'reasoningOptionId'>,
    fallbackReason: string | null = null,
  ) => ({ requested, effective: { ...requested, ...chosen }, fallbackReason })
  const automatic = defaultRunProfile(requested.providerId)

  if (catalog.status !== 'ready') {
    const unavailable =
      'The runtime model catalog is unavailable. The provider default will be used.'
    return configure(automatic, catalog.message ?? unavailable)
  }
  // A model can be asked for by either identifier. The effective profile carries its `id`, even
  // when the request held the `resolvedId`.
  const model = catalog.models.find(
    ({ id, resolvedId }) => id === modelId || resolvedId === modelId,
  )
  if (modelId && !model) {
    return configure(
      automatic,
      `${modelId} is no longer available. The provider default will be used.`,
    )
  }
  const chosen = { modelId: model?.id ?? null, reasoningOptionId }
  // Without a model it is enough that one model in the catalog offers the option.
  const isOffered = (model ? [model] : catalog.models).some(({ reasoningOptions }) =>
    reasoningOptions.some(({ id }) => id === reasoningOptionId),
  )
  // With no option requested there is nothing to check. Otherwise only the option is dropped: a
  // known model that lacks "high" stays chosen, with `reasoningOptionId` null.
  if (!reasoningOptionId || isOffered) return configure(chosen)
  return configure(
    { ...chosen, reasoningOptionId: null },
    model
      ? `${model.displayName} does not support that reasoning level. Automatic reasoning will be used.`
      : 'That reasoning level is not available for the provider default. Automatic reasoning will be used.',
  )
}
