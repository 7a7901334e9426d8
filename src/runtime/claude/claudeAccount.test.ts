/*
 * Checks how an account is read out of mixed output, and when two accounts have the same scope.
 */
import { expect, test } from 'vitest'
import { claudeAccountScope, readClaudeAccount } from './claudeAccount.ts'

const ada = { loggedIn: true, authMethod: 'claude.ai', email: 'ada@example.com', orgId: 'acme' }
const eve = { ...ada, email: 'eve@example.com' }
const line = (account: object) => JSON.stringify(account)

// Among the warnings, 'Warning {x}' and 'Bye }' are no JSON and { "a": 1 } has no loggedIn, so one
// account remains. The same account twice counts as one, but Ada and Eve together are unclear and
// give null.
test.each([
  ['on lines of its own', JSON.stringify(ada, null, 2), ada],
  ['among warnings', `Warning {x}\r\n${JSON.stringify(ada, null, 2)}\r\n{ "a": 1 }\nBye }\n`, ada],
  ['twice', `${line(ada)}\n${line(ada)}`, ada],
  ['signed out', '{"loggedIn":false}\n', { loggedIn: false }],
  ['of two people', `${line(ada)}\n${line(eve)}`, null],
  ['missing', 'Not today.', null],
])('an account that is told %s', (_, output, account) => {
  expect(readClaudeAccount(output)).toEqual(account)
})

test('an account is the same however its address is written, and only one of a subscription counts', () => {
  const scope = claudeAccountScope(ada)
  expect(scope).toMatch(/^[a-f\d]{64}$/)
  // Spaces and capitals are removed before hashing, while another orgId changes the hash.
  expect(claudeAccountScope({ ...ada, email: ' Ada@Example.com ' })).toBe(scope)
  expect(claudeAccountScope({ ...ada, orgId: 'other' })).not.toBe(scope)
  expect(claudeAccountScope({ ...ada, authMethod: 'api_key' })).toBeNull()
  expect(claudeAccountScope({ ...ada, email: undefined })).toBeNull()
})
