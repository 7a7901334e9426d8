/*
 * Checks a selection against the live provider before work is moved to it, and throws rather than
 * falling back. Account health comes first, so the model catalog is fetched only for a healthy
 * provider and only when a model or reasoning option is named. The catalog is then judged by the
 * same resolver that configures runs, where any fallback reason counts as a refusal.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { AiProfileSelection } from '../../shared/records/aiProfiles.ts'
import type { AccountActions } from '../registry/AccountActions.ts'
import type { RuntimeRegistry } from '../registry/RuntimeRegistry.ts'
import { resolveRunProfile } from './configureRun.ts'

interface Needs {
  registry: Pick<RuntimeRegistry, 'connection'>
  accountActions: Pick<AccountActions, 'inspect'>
}

/** Fails unless the provider is connected and offers exactly what was selected. */
export async function assertProfileReady(
  { registry, accountActions }: Needs,
  profile: AiProfileSelection,
  workspacePath: string,
) {
  const { health } = await accountActions.inspect(profile.providerId)
  if (health.status !== 'healthy') {
    throw new ProductError(
      'runtime-unavailable',
      'Connect the selected AI provider before switching all work.',
    )
  }
  const { modelId, reasoningOptionId } = profile
  if (!modelId && !reasoningOptionId) return
  const catalog = await registry.connection(profile).runtime.inspectModelCatalog(workspacePath)
  // Any model may be the provider's choice.
  const isOffered =
    modelId ||
    catalog.models.every(({ reasoningOptions }) =>
      reasoningOptions.some(({ id }) => id === reasoningOptionId),
    )
  // An empty catalog passes the `every` test, but the resolver finds no model with the option and
  // its reason still leads to the error.
  if (isOffered && !resolveRunProfile(catalog, profile).fallbackReason) return
  throw new ProductError(
    'validation-failed',
    'The selected model or thinking effort is unavailable. Choose an available combination before applying it to all work.',
  )
}
