import { asMap } from '../../shared/asMap.ts'
import type { TokenUsage } from '../../shared/records/runProfiles.ts'

const maximumModels = 100

/** The counts by their names in the usage of one model, and in that of the main loop. */
const modelNames = {
  input: 'inputTokens',
  cacheRead: 'cacheReadInputTokens',
  cacheWrite: 'cacheCreationInputTokens',
  output: 'outputTokens',
}
const mainLoopNames = {
  input: 'input_tokens',
  cacheRead: 'cache_read_input_tokens',
  cacheWrite: 'cache_creation_input_tokens',
  output: 'output_tokens',
}

/** The tokens that a run used by its final result; null when that tells nothing. */
export function extractTokenUsage(result: unknown): TokenUsage | null {
  const { subtype, modelUsage, usage } = asMap(result) ?? {}
  const models = Object.values(asMap(modelUsage) ?? {})
  const isByModel = models.length >= 1 && models.length <= maximumModels
  const entries = isByModel ? models : usage ? [usage] : []
  const names = isByModel ? modelNames : mainLoopNames
  const total = (name: string) => sum(entries.map((entry) => asMap(entry)?.[name]))

  const cachedInputTokens = total(names.cacheRead)
  const cacheWriteInputTokens = total(names.cacheWrite)
  const inputTokens = sum([total(names.input), cachedInputTokens, cacheWriteInputTokens])
  const outputTokens = total(names.output)

  if (inputTokens === null && outputTokens === null) return null
  // A run that broke off at its start reports zeros, which say nothing of its use.
  if (subtype === 'error_during_execution' && !inputTokens && !outputTokens) return null

  const isComplete = isByModel && inputTokens !== null && outputTokens !== null
  return {
    inputTokens,
    cachedInputTokens,
    cacheWriteInputTokens,
    outputTokens,
    reasoningTokens: null,
    scope: isByModel ? 'query' : 'main-loop',
    coverage: isComplete ? 'complete' : 'partial',
  }
}

/** Null unless every count is there. */
function sum(counts: unknown[]) {
  if (counts.length === 0 || !counts.every(isCount)) return null
  const total = counts.reduce((subtotal, count) => subtotal + count, 0)
  return isCount(total) ? total : null
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0
}
