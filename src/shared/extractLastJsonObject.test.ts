/*
 * Feeds bare, fenced and embedded JSON to `extractLastJsonObject`; in the list, the last answer
 * has its braces in the wrong order, so the one before it supplies the value.
 */
import { expect, test } from 'vitest'
import { extractLastJsonObject } from './extractLastJsonObject.ts'

test.each<{ answers: string | string[]; value: unknown }>([
  { answers: ' {"a": 1}\n', value: { a: 1 } },
  { answers: '```JSON\n[1, 2]\n```', value: [1, 2] },
  { answers: 'Here it is:\n```json\n{"a": {"b": 2}}\n```\nAnything else?', value: { a: { b: 2 } } },
  { answers: ['{"a": 1}', 'Now {"a": 2}.', 'Done } { already.'], value: { a: 2 } },
  { answers: ['', 'No {results} found.'], value: undefined },
])('$answers holds $value', ({ answers, value }) => {
  expect(extractLastJsonObject(answers)).toEqual(value)
})
