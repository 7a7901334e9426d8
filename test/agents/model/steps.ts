import type { Model } from './Model.ts'

/** Tools of connectors have to be found first. */
export async function load(model: Model, ...tools: string[]) {
  const query = `select:${[...new Set(tools)].join(',')}`
  await model.use('ToolSearch', { query }).catch(() => {})
}

/** The JSON value that follows some words of a text. */
export function jsonAfter<Value>(text: string, words: string): Value | undefined {
  const after = text.indexOf(words)
  if (after < 0) return
  const begin = after + text.slice(after).search(/[[{]/)
  for (let end = begin + 1; end <= text.length; end++) {
    if (!']}'.includes(text[end - 1]!)) continue
    try {
      return JSON.parse(text.slice(begin, end))
    } catch {
      // A bracket in the middle.
    }
  }
}
