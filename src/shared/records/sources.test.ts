/*
 * Checks the rules that tie an access to its connector, account, gaps and failures, then the
 * helpers that compare accesses, key them and derive them from connector entries. Two of the three
 * shared accesses spread `anyMailbox`, so a change to it reaches nearly every test. The refused
 * schema cases break a rule between fields.
 */
import { expect, test } from 'vitest'
import { type ConnectorStatusListEntry, sourceAccessForConnector } from './connectors.ts'
import {
  type SourceAccess,
  sourceAccessCovers,
  sourceAccessFailureSchema,
  sourceAccessSchema,
  sourceAccessScopeKey,
  sourceGapSchema,
} from './sources.ts'

/**
 * `identityRevision` is checked by `hexDigestSchema`, so the value needs the form of a digest, not
 * just any text.
 */
const revision = 'a'.repeat(64)
const observedAt = '2030-05-01T08:00:00.000Z'
const anyMailbox: SourceAccess = {
  providerId: 'anthropic',
  connectorId: 'gmail',
  resource: 'mail',
  accountId: null,
  identityRevision: null,
}
const mailbox: SourceAccess = { ...anyMailbox, accountId: 'a-1', identityRevision: revision }
const calendar: SourceAccess = {
  ...anyMailbox,
  connectorId: 'google-calendar',
  resource: 'calendar',
}

// The third case fails because `google-calendar` maps to `calendar`, not `mail`; the fourth
// because a revision needs an account to belong to.
test.each([
  { name: 'any mailbox', access: anyMailbox, agrees: true },
  { name: 'a mailbox', access: mailbox, agrees: true },
  { name: 'a calendar read as mail', access: { ...calendar, resource: 'mail' }, agrees: false },
  { name: 'an identity of nobody', access: { ...mailbox, accountId: null }, agrees: false },
])('$name: identity and capability agree: $agrees', ({ access, agrees }) => {
  // A successful parse has no `error`, so the chain gives undefined. Comparing the whole list also
  // proves that no other issue caused the refusal.
  expect(sourceAccessSchema.safeParse(access).error?.issues.map(({ message }) => message)).toEqual(
    agrees ? undefined : ['Source identity and capability must agree.'],
  )
})

test('only mail has unavailable bodies', () => {
  const gap = { observedAt, reason: 'body-unavailable', messageIds: ['m-1'] }
  expect(sourceGapSchema.safeParse({ ...gap, access: mailbox }).success).toBe(true)
  expect(sourceGapSchema.safeParse({ ...gap, access: calendar }).success).toBe(false)
})

// The deferral must name the same account as the access, and a null access counts as a null
// account. So null with `a-1` is refused, while null with null passes. In the last case both
// accounts are null, and only the calendar resource clashes with `mail`.
test.each([
  { name: 'a failure without access', access: null, deferredAccount: null, accepted: true },
  { name: 'work of the same account', access: mailbox, deferredAccount: 'a-1', accepted: true },
  { name: 'work of another account', access: mailbox, deferredAccount: 'a-2', accepted: false },
  { name: 'work of an unread account', access: null, deferredAccount: 'a-1', accepted: false },
  { name: 'another resource', access: calendar, deferredAccount: null, accepted: false },
])('a failed read deferred behind $name', ({ access, deferredAccount, accepted }) => {
  const failure = {
    access,
    resource: 'mail',
    failure: { stage: 'read', code: 'timeout', count: 1 },
    observedAt,
    deferredFrom: {
      accountId: deferredAccount,
      resource: 'mail',
      workId: 'work',
      generation: 0,
      episodeId: 'episode',
      incidentId: 'incident',
      incidentRevision: 0,
      observedAt,
    },
  }
  expect(sourceAccessFailureSchema.safeParse(failure).success).toBe(accepted)
})

// Null is a wildcard on the granted side only: a grant for `a-1` does not cover a request that
// names no account.
test('a grant without account covers every account, not the reverse', () => {
  expect(sourceAccessCovers(anyMailbox, mailbox)).toBe(true)
  expect(sourceAccessCovers(mailbox, anyMailbox)).toBe(false)
  expect(sourceAccessCovers(anyMailbox, calendar)).toBe(false)
})

test('the key of saved progress keeps its form', () => {
  expect(sourceAccessScopeKey(null)).toBe('')
  // The literal text is pinned because saved progress is found by it; reordered fields or dropped
  // nulls would change the key.
  expect(sourceAccessScopeKey(anyMailbox)).toBe('source:["anthropic","gmail","mail",null,null]:')
})

test.each<{ name: string; entry: Partial<ConnectorStatusListEntry>; access: object | null }>([
  {
    name: 'a mail connector with its account',
    entry: { externalAccountId: 'a-1', identityRevisionHash: revision },
    access: mailbox,
  },
  { name: 'a calendar', entry: { connectorId: 'google-calendar' }, access: calendar },
  { name: 'files', entry: { connectorId: 'google-drive' }, access: null },
  { name: 'a connector without runtime', entry: { runtimeProviderId: null }, access: null },
  { name: 'an identity of nobody', entry: { identityRevisionHash: revision }, access: null },
])('the source of $name', ({ entry, access }) => {
  // `entry` is spread last so that it overrides the defaults. These set no account or identity
  // revision, which is why the calendar case expects null for both.
  const connector: ConnectorStatusListEntry = {
    connectorId: 'gmail',
    displayName: 'Gmail',
    kind: 'connector',
    runtimeProviderId: 'anthropic',
    runtimeDisplayName: null,
    sourceDisplayName: null,
    connectionState: 'connected',
    connectionCheckedAt: null,
    enabled: true,
    readEnabled: true,
    writeEnabled: false,
    nativeIntegration: true,
    discoveredToolCount: 0,
    availableInSession: true,
    lastSuccessfullyUsedAt: null,
    ...entry,
  }
  expect(sourceAccessForConnector(connector)).toEqual(access)
})
