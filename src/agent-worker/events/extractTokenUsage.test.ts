/*
 * Feeds final results of several shapes to `extractTokenUsage` and compares the whole usage
 * record, including its scope and coverage. The rows cover sums over models, the fallback to the
 * main loop and the two ways to get null.
 */
import { expect, test } from 'vitest'
import { extractTokenUsage } from './extractTokenUsage.ts'

/**
 * Each count fills a decimal place of its own, so a sum shows what went into it: three models give
 * 30 + 600 + 9000 = 9630 input tokens.
 */
const model = {
  inputTokens: 10,
  cacheReadInputTokens: 200,
  cacheCreationInputTokens: 3000,
  outputTokens: 7,
}
const mainLoop = {
  input_tokens: 1,
  cache_read_input_tokens: 2,
  cache_creation_input_tokens: 3,
  output_tokens: 4,
}

test.each([
  {
    name: 'is summed over the models, cached input included',
    result: { usage: mainLoop, modelUsage: { a: model, b: model, c: model } },
    usage: usageOf(9630, 600, 9000, 21, 'query', 'complete'),
  },
  {
    name: 'falls back to the main loop when there are too many models to be true',
    result: { usage: mainLoop, modelUsage: Object.fromEntries(Array(101).entries()) },
    usage: usageOf(6, 2, 3, 4, 'main-loop', 'partial'),
  },
  {
    name: 'leaves out what a model did not count',
    result: { modelUsage: { a: model, b: { ...model, inputTokens: -1 } } },
    usage: usageOf(null, 400, 6000, 14, 'query', 'partial'),
  },
  {
    name: 'is unknown when a run broke off before it used any',
    result: { subtype: 'error_during_execution', usage: zeros(mainLoop) },
    usage: null,
  },
  { name: 'is unknown without counts', result: { subtype: 'success' }, usage: null },
])('token usage $name', ({ result, usage }) => {
  expect(extractTokenUsage(result)).toEqual(usage)
})

function usageOf(
  inputTokens: number | null,
  cachedInputTokens: number,
  cacheWriteInputTokens: number,
  outputTokens: number,
  scope: string,
  coverage: string,
) {
  const counts = { inputTokens, cachedInputTokens, cacheWriteInputTokens, outputTokens }
  return { ...counts, reasoningTokens: null, scope, coverage }
}

/**
 * Keeps the names and sets the counts to 0. Such a sum is 0 and not null, so only the subtype
 * makes the usage unknown.
 */
function zeros(counts: object) {
  return Object.fromEntries(Object.keys(counts).map((name) => [name, 0]))
}
