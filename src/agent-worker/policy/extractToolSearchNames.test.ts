/*
 * Checks which tool names are found in strings, lists and objects, how repeats are dropped and how
 * deep the search goes.
 */
import { expect, test } from 'vitest'
import { extractToolSearchNames } from './extractToolSearchNames.ts'

/**
 * `nested(8)` wraps the name in eight lists, so it is reached at depth 8, the last one searched; a
 * ninth list hides it.
 */
const nested = (depth: number): unknown => (depth === 0 ? 'mcp__a__deep' : [nested(depth - 1)])

test.each([
  ['a query', { query: 'select:mcp__a__b,mcp__c.d__e-f' }, ['mcp__a__b', 'mcp__c.d__e-f']],
  ['the end of a sentence', 'Use mcp__a__b. Then wait.', ['mcp__a__b']],
  ['a list that repeats itself', ['mcp__a__b', { text: 'mcp__a__b' }], ['mcp__a__b']],
  [
    'a pattern and a native name',
    [{ name: 'mcp__a__*' }, { toolName: 'ControlYourMac' }],
    ['mcp__a__*', 'ControlYourMac'],
  ],
  ['a word in a text', ['Visualize', 'Visualize this'], ['Visualize']],
  ['eight levels', nested(8), ['mcp__a__deep']],
  ['nine levels', nested(9), []],
])('names in %s', (_, value, names) => {
  expect(extractToolSearchNames(value)).toEqual(names)
})
