import type { TimeFormat } from '../../shell/state/useTimeFormat.ts'

/**
 * What a source says, as people read it: of meetings and tasks the model gets a record, and quotes a
 * piece of it.
 */
export function readableEvidence(text: string, format: TimeFormat) {
  if (!/"\w+":/.test(text)) return [text]
  // A quote may begin within a value.
  const record = /^[{["]/.test(text) ? text : `"${text}`
  return [...record.matchAll(/("(?:[^"\\]|\\.)*")(:)?/g)]
    .filter(([, , isName]) => !isName)
    .map(([, value]) => readValue(value!))
    .filter((value) => value.trim())
    .map((value) => (/^\d{4}-\d\d-\d\dT/.test(value) ? format(value, 'weekdayDateTime') : value))
}

function readValue(literal: string) {
  try {
    return String(JSON.parse(literal))
  } catch {
    return literal.slice(1, -1)
  }
}
