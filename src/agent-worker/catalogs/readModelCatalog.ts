/*
 * Asks the agent for its models and posts them to the main process as a catalog, or an error text
 * when that fails. Each model is mapped to an entry, entries that don't fit the schema are
 * dropped, and effortLevel.ts supplies the choices of reasoning effort.
 */
import { cutText } from '../../shared/memory/cutText.ts'
import {
  type ModelCatalogEntry,
  modelCatalogEntrySchema,
} from '../../shared/records/runtimeStatus.ts'
import { formatModelDisplayName } from '../../shared/runtime/formatModelDisplayName.ts'
import type { ModelInfo } from '../agentSdk.ts'
import type { MainProcess } from '../MainProcess.ts'
import { askAgent, failureText, type Inquiry, projectSettings, provider } from './askAgent.ts'
import { effortLevel, reasoningOption } from './effortLevel.ts'

/** Answers which models the provider offers. */
export async function readModelCatalog(
  main: Pick<MainProcess, 'postToMain'>,
  { requestId, ...inquiry }: Inquiry,
) {
  const reply = { type: 'model-catalog-result', requestId } as const
  try {
    // The project settings are looked up inside the try, so a failure there is answered too.
    const models = await askAgent(
      inquiry,
      { settingSources: await projectSettings(inquiry), persistSession: false },
      (agent) => agent.supportedModels(),
    )
    const catalog = {
      ...provider,
      status: 'ready' as const,
      message: null,
      models: catalogEntries(models),
      generatedAt: new Date().toISOString(),
    }
    main.postToMain({ ...reply, catalog, error: null })
  } catch (failure) {
    const error = failureText(failure, 'Claude model discovery failed.')
    main.postToMain({ ...reply, catalog: null, error })
  }
}

/** A model that the catalog has no room for is left out: the others are of use without it. */
function catalogEntries(models: readonly ModelInfo[]) {
  // The limit of 100 comes after the filter, so dropped models take up no room.
  return models
    .map(catalogEntry)
    .filter((entry) => modelCatalogEntrySchema.safeParse(entry).success)
    .slice(0, 100)
}

/**
 * The id is passed on uncut, since a shortened one would name no model; an overlong id fails the
 * schema instead. A blank description gives way to the display name.
 */
function catalogEntry(model: ModelInfo): ModelCatalogEntry {
  const { value, resolvedModel, displayName, description, supportsEffort } = model
  const name = formatModelDisplayName('anthropic', displayName, value, resolvedModel)
  return {
    id: value,
    resolvedId: resolvedModel ?? null,
    displayName: name,
    description: cutText((description ?? '').trim(), 300) || name,
    reasoningOptions: supportsEffort ? reasoningOptions(model.supportedEffortLevels) : [],
  }
}

function reasoningOptions(listed: readonly unknown[] = []) {
  // An absent or empty list means the three usual levels. A list that holds only unknown levels
  // gives no options: the fallback looks at what was listed, not at what is left.
  const levels = listed.length > 0 ? listed : ['low', 'medium', 'high']
  // A newer agent may list levels that have no name here yet.
  return levels
    .map(effortLevel)
    .filter((level) => level !== undefined)
    .map(reasoningOption)
}
