/*
 * Checks that each packing of an answer gives the same plain value, and that values which only
 * resemble a packing stay as they are.
 */
import { expect, test } from 'vitest'
import { unwrapConnectorAnswer } from './unwrapConnectorAnswer.ts'

/**
 * The subject is itself valid JSON, as a stranger could write in a mail. It must come out as text,
 * so unwrapping may not go into the fields of a value.
 */
const value = { threads: [{ id: 't-1', subject: '{"id": "not ours"}' }] }
const text = JSON.stringify(value)
const packed = [{ type: 'text', text }]

test.each<[string, unknown, unknown]>([
  ['a value', value, value],
  ['a list of values', [value], [value]],
  ['parts', packed, value],
  ['parts in a result', { content: packed, isError: false }, value],
  ['a structured result', { content: packed, structuredContent: value }, value],
  ['a result without a structure', { content: packed, structuredContent: null }, value],
  ['the text of any of them', JSON.stringify({ content: packed }), value],
  ['several parts', [...packed, { type: 'text', text: 'Done.' }], [value, 'Done.']],
  ['plain words', [{ type: 'text', text: 'No results.' }], 'No results.'],
  ['a mail that has contents', { id: 'm-1', content: 'Hello' }, { id: 'm-1', content: 'Hello' }],
  ['nothing', undefined, undefined],
])('unwraps %s', (_, answer, expected) => {
  expect(unwrapConnectorAnswer(answer)).toEqual(expected)
})
