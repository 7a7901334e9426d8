/*
 * Checks the sanitizer on literal names, so no system program runs.
 */
import { expect, test } from 'vitest'
import { sanitizeUserFullName } from './readUserFullName.ts'

// The login name is "ada", so "ADA" matches it without regard to case, while "ada lovelace" does
// not.
test.each([
  ['  Ada\tLovelace\n', 'Ada Lovelace'],
  ['ada lovelace', 'ada lovelace'],
  ['Ａｄａ\u200b King', 'Ada King'],
  ['ADA', null],
  ['Root', null],
  ['ada@example.com', null],
  ['DOMAIN\\ada', null],
  [' \n', null],
  ['a'.repeat(200), 'a'.repeat(200)],
  ['a'.repeat(201), null],
])('the name %j of the user "ada" reads %j', (text, name) => {
  expect(sanitizeUserFullName(text, 'ada')).toBe(name)
})

test('who signs in with a full name keeps it', () => {
  expect(sanitizeUserFullName('Ada Lovelace', 'ada lovelace')).toBe('Ada Lovelace')
})
