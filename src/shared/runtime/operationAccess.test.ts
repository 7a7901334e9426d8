/*
 * Checks how an operation's name alone decides between reading and changing, in snake case, in
 * camel case and for a bare wildcard.
 */
import { expect, test } from 'vitest'
import { operationAccess } from './operationAccess.ts'

// A changing verb outweighs a reading one: get_and_update holds get and update, mark_as_read holds
// read and mark. The names navigate and * hold no known verb, so they count as changes.
test.each([
  ['search_threads', 'read'],
  ['outlookEmailSearch', 'read'],
  ['create_draft', 'mutation'],
  ['get_and_update', 'mutation'],
  ['mark_as_read', 'mutation'],
  ['navigate', 'mutation'],
  ['*', 'mutation'],
])('%s is for the access %s', (operation, access) => {
  expect(operationAccess(operation)).toBe(access)
})
