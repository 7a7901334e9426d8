/*
 * Pins down how an admitted scope may grow: which observed accounts join it and which changes are
 * refused. Small builders pass their fields through the schema, so the compared scopes have the
 * shape that parsing gives them. The merge table leads from an admitted and an observed scope to
 * the expected result. The refusals start from one shared scope that has found 'a' and still looks
 * for 'b'.
 */
import { expect, test } from 'vitest'
import { sha256Hex } from '../sha256Hex.ts'
import { type AcquisitionScope, acquisitionScopeSchema } from './acquisitionScope.ts'
import { assertAcquisitionScopeChange, mergeAcquisitionScope } from './mergeAcquisitionScope.ts'

const mailAccount = (accountId: string) => ({
  accountId,
  provider: 'gmail' as const,
  identityKey: 'a'.repeat(64),
})
const calendarAccount = (accountId: string) => ({
  accountId,
  identityKey: 'identity-1',
  connectorId: 'google-calendar' as const,
})
const mail = (fields: object) =>
  acquisitionScopeSchema.parse({ resource: 'mail', accounts: [], ...fields })
const calendar = (fields: object) =>
  acquisitionScopeSchema.parse({ resource: 'calendar', accounts: [], ...fields })
const observedMail = mail({ accounts: ['a', 'b', 'c'].map(mailAccount) })
const pending = mail({ discoveryPending: true })

// The boolean tells whether discovery has finished. In the first row 'a' is already known, 'b' was
// looked for and joins, and 'c' stays out because nobody asked for it. In the second, the target
// is held as a digest, which 'b' matches and 'a' doesn't. The last row expects an empty list
// together with discoveryResolved, so finding no mailbox also ends the search.
test.each<[string, AcquisitionScope, AcquisitionScope, boolean, AcquisitionScope]>([
  [
    'the mailbox that it was looking for',
    mail({ accounts: [mailAccount('a')], unresolvedTargets: ['b'] }),
    observedMail,
    true,
    mail({
      accounts: [mailAccount('a')],
      unresolvedTargets: ['b'],
      resolvedAccounts: [mailAccount('b')],
    }),
  ],
  [
    'the calendar whose digest it knows',
    calendar({ unresolvedTargets: [sha256Hex('b')] }),
    calendar({ accounts: ['a', 'b'].map(calendarAccount) }),
    true,
    calendar({ unresolvedTargets: [sha256Hex('b')], resolvedAccounts: [calendarAccount('b')] }),
  ],
  [
    'all mailboxes once their discovery has ended',
    pending,
    observedMail,
    true,
    mail({
      discoveryPending: true,
      discoveryResolved: true,
      resolvedAccounts: observedMail.accounts,
    }),
  ],
  ['nothing before', pending, observedMail, false, pending],
  [
    'the news that there is no mailbox',
    pending,
    mail({}),
    true,
    mail({ discoveryPending: true, discoveryResolved: true, resolvedAccounts: [] }),
  ],
])('a scope gains %s', (_name, admitted, observed, isFinished, expected) => {
  expect(mergeAcquisitionScope(admitted, observed, isFinished)).toEqual(expected)
})

const resolved = mail({ unresolvedTargets: ['a', 'b'], resolvedAccounts: [mailAccount('a')] })

// The first two rows alter the part that must stay fixed, the resource or the admitted accounts.
// The other two leave that part alone and touch the account already found: one drops it, the other
// keeps its id but changes its provider.
test.each<[string, AcquisitionScope]>([
  ['another source', calendar({})],
  ['another account', mail({ ...resolved, accounts: [mailAccount('c')] })],
  ['a lost account', mail({ ...resolved, resolvedAccounts: [] })],
  [
    'a changed account',
    mail({ ...resolved, resolvedAccounts: [{ ...mailAccount('a'), provider: 'microsoft-mail' }] }),
  ],
])('an admitted scope refuses %s', (_name, proposed) => {
  expect(() => assertAcquisitionScopeChange(resolved, proposed)).toThrow(
    'Admitted acquisition scope cannot be changed.',
  )
})

// Here the schema itself refuses, before any comparison with an earlier scope: 'c' is not among
// the targets 'a' and 'b'.
test('a scope cannot claim an account that it never looked for', () => {
  const { error } = acquisitionScopeSchema.safeParse({
    ...resolved,
    resolvedAccounts: [mailAccount('c')],
  })
  expect(error?.issues.map(({ message }) => message)).toEqual([
    'Resolved acquisition identities must belong to the original work.',
  ])
})
