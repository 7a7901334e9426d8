import { parseJson } from './parseJson.ts'

/** The last of the texts that is JSON as a whole, be it in a code fence; nothing when none is. */
export function parseLastFencedJson(texts: readonly string[]): unknown {
  return texts
    .map((text) => parseJson(text.replace(/^\s*```(json)?\s*|\s*```\s*$/g, '')))
    .findLast((value) => value !== undefined)
}
