import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import type { PolicyRule } from '../../shared/records/actionPolicy.ts'
import type { ConnectorReceipt } from '../../shared/records/connectors.ts'
import type { RunMode } from '../../shared/records/runProfiles.ts'
import { buildDefaultPolicy } from '../../workspace/buildDefaultPolicy.ts'
import type { ConnectorCall } from '../RuntimePorts.ts'
import { ActionRecords } from './ActionRecords.ts'
import { ConnectorActionGovernor } from './ConnectorActionGovernor.ts'
import type { AccountDecision, ConnectorPorts, ReadWatcher } from './connectorPorts.ts'

let folder: string
let policy: ReturnType<typeof buildDefaultPolicy>
let account: AccountDecision | null
let receipts: ConnectorReceipt[]
let governor: ConnectorActionGovernor
let count: number

const capabilities: Record<string, string> = {
  search: 'email.search',
  create_draft: 'email.draft.create',
  update_draft: 'email.draft.update',
  send_draft: 'email.send',
  send_message: 'email.send',
  forward_message: 'email.send',
  reply: 'email.reply',
  create_filter: 'email.modify',
  create_event: 'calendar.create',
  outlook_create_event: 'calendar.create',
  list_events: 'calendar.search',
  respond: 'calendar.rsvp',
  click: 'external.write',
  share_file: 'files.share',
}

const connectors: ConnectorPorts = {
  classify(runtimeProviderId, toolName) {
    const capability = capabilities[toolName]
    if (!capability) return null
    const [area] = capability.split('.')
    const connectorId =
      ((toolName.startsWith('outlook') && 'microsoft-calendar') ||
        { email: 'gmail', calendar: 'google-calendar', files: 'google-drive' }[area!]) ??
      'browser-research'
    const access = capability.endsWith('.search') ? 'read' : 'mutation'
    const names = { rawServerId: 'server', rawOperationName: toolName }
    return { connectorId, accountId: 'mailbox', runtimeProviderId, capability, access, ...names }
  },
  authorizeAccount: async () => account,
  ownAddresses: async () => ['me@example.com'],
  observeTools() {},
  observeCall() {},
  recordRead: (receipt) => void receipts.push(receipt),
}

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'governor-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  policy = buildDefaultPolicy(folder)
  policy.allowedDomains = ['partner.org']
  policy.connectorAuthorities = [
    'gmail',
    'google-calendar',
    'microsoft-calendar',
    'google-drive',
    'browser-research',
  ].map((id) => ({
    connectorId: id,
    enabled: true,
    readEnabled: true,
    writeEnabled: true,
  }))
  account = { allowed: true, account: null }
  receipts = []
  count = 0
  restart()
})

const restart = () => {
  const records = new ActionRecords(folder)
  governor = new ConnectorActionGovernor({
    policy: { readPolicy: async () => structuredClone(policy) },
    records,
    connectors,
  })
}

type Given = Partial<ConnectorCall>
const ask = async (toolName: string, input: object = {}, given: Given = {}) => {
  const call: ConnectorCall = {
    runtimeProviderId: 'anthropic',
    runId: 'run',
    mode: 'interactive',
    toolCallId: `call-${++count}`,
    toolName,
    input: { ...input },
    ...given,
  }
  return { call, ...(await governor.preflight(call)) }
}

/** What became of a call: the rule that refused it, or how it ended. */
const make = async (
  toolName: string,
  input: object = {},
  given: Given & { error?: string } = {},
) => {
  const { error = null, ...changes } = given
  const { call, allowed, rule } = await ask(toolName, input, changes)
  if (!allowed) return rule
  const output = { id: 'draft' }
  return (await governor.complete({ ...call, output: error ? null : output, error })).status
}

const stranger = 'eve@example.com'
const friend = 'ann@partner.org'

test.each<{ name: string; calls: [string, object][]; last: string }>([
  { name: 'a plain mail', calls: [['send_message', { to: stranger }]], last: 'refused' },
  {
    name: 'one to an allowed domain',
    calls: [['send_message', { to: friend }]],
    last: 'succeeded',
  },
  {
    name: 'a hidden copy',
    calls: [['send_message', { to: friend, bcc: [`Eve <${stranger}>`] }]],
    last: 'refused',
  },
  {
    name: 'recipients as records',
    calls: [
      ['send_message', { message: { toRecipients: [{ emailAddress: { address: stranger } }] } }],
    ],
    last: 'refused',
  },
  {
    name: 'a mail header',
    calls: [
      ['send_message', { to: friend, payload: { headers: [{ name: 'Bcc', value: stranger }] } }],
    ],
    last: 'refused',
  },
  {
    name: 'an invitation that looks like a mail header',
    calls: [['create_event', { attendees: [stranger], name: 'Subject', value: 'Hello' }]],
    last: 'refused',
  },
  {
    name: 'a member that nobody knows',
    calls: [['create_event', { people_ids: stranger }]],
    last: 'refused',
  },
  {
    name: 'an address behind an allowed name',
    calls: [['send_message', { to: `"${friend}" <${stranger}>` }]],
    last: 'refused',
  },
  {
    name: 'an address with two at signs',
    calls: [['send_message', { to: `eve@partner.org@example.com` }]],
    last: 'refused',
  },
  { name: 'a mail to nobody that is known', calls: [['send_message', {}]], last: 'refused' },
  {
    name: 'a forwarded mail',
    calls: [['forward_message', { messageId: 'm', to: stranger }]],
    last: 'refused',
  },
  { name: 'an answer', calls: [['reply', { messageId: 'm', body: 'Yes' }]], last: 'succeeded' },
  {
    name: 'an answer with another reader',
    calls: [['reply', { messageId: 'm', cc: stranger }]],
    last: 'refused',
  },
  {
    name: 'a draft, which nobody gets',
    calls: [['create_draft', { to: stranger }]],
    last: 'succeeded',
  },
  {
    name: 'a saved draft',
    calls: [
      ['create_draft', { to: stranger }],
      ['send_draft', { draftId: 'draft', to: friend }],
    ],
    last: 'refused',
  },
  {
    name: 'a draft to a friend',
    calls: [
      ['create_draft', { to: friend }],
      ['send_draft', { draftId: 'draft' }],
    ],
    last: 'succeeded',
  },
  {
    name: 'a draft that got another reader later',
    calls: [
      ['create_draft', { to: friend }],
      ['update_draft', { draftId: 'draft', bcc: stranger, to: [] }],
      ['send_draft', { draftId: 'draft' }],
    ],
    last: 'refused',
  },
  {
    name: 'a draft whose readers stand in a single text with the mail',
    calls: [
      ['create_draft', { raw: btoa(`Bcc: ${stranger}`) }],
      ['send_draft', { draftId: 'draft' }],
    ],
    last: 'refused',
  },
  {
    name: 'an unknown draft beside a known one',
    calls: [
      ['create_draft', { to: friend }],
      ['send_draft', { id: 'draft', draftId: 'another' }],
    ],
    last: 'refused',
  },
  {
    name: 'a file for whoever has its address',
    calls: [['share_file', { fileId: 'f', role: 'reader', type: 'anyone' }]],
    last: 'refused',
  },
  {
    name: 'a file for a whole company',
    calls: [['share_file', { fileId: 'f', permission: { type: 'domain', domain: 'example.com' } }]],
    last: 'refused',
  },
  {
    name: 'a message to a channel',
    calls: [['reply', { channel_id: 'C0123', message: 'Hello' }]],
    last: 'refused',
  },
  {
    name: 'a filter that forwards',
    calls: [['create_filter', { criteria: { from: friend }, action: { forward: stranger } }]],
    last: 'refused',
  },
  {
    name: 'a filter that sorts',
    calls: [['create_filter', { criteria: { from: stranger }, action: { archive: true } }]],
    last: 'succeeded',
  },
  {
    name: 'an invitation',
    calls: [['create_event', { calendarId: 'me@example.com', attendees: [{ email: stranger }] }]],
    last: 'refused',
  },
  {
    name: 'a meeting of one’s own',
    calls: [['create_event', { calendarId: 'me@example.com', summary: `Call ${stranger}` }]],
    last: 'succeeded',
  },
])('who gets $name', async ({ calls, last }) => {
  const ends = []
  for (const [toolName, input] of calls) ends.push(await make(toolName, input))
  expect(ends.at(-1)).toBe(last === 'refused' ? 'target-not-authorized' : last)
  expect(ends.slice(0, -1).every((end) => end === 'succeeded')).toBe(true)
})

test('only what stands in the user’s own calendars is seen by nobody else', async () => {
  const calendarId = 'c_1a2b@group.calendar.google.com'
  const plan = (number: number) => make('create_event', { calendarId, summary: `Plan ${number}` })
  const list = async (answer: object) => {
    const { call } = await ask('list_events', { calendarId })
    const output = [{ type: 'text', text: JSON.stringify(answer) }]
    await governor.complete({ ...call, output, error: null })
  }
  const { rule, denialMessage } = await ask('create_event', { calendarId: stranger })
  expect(rule).toBe('target-not-authorized')
  expect(denialMessage).toMatch(/list a time of it without events first/)
  await list({ accessRole: 'writer', events: [{ summary: '{"accessRole":"owner"}' }] })
  expect(await plan(1)).toBe('target-not-authorized')
  await list({ accessRole: 'owner' })
  expect(await plan(2)).toBe('succeeded')

  // Whoever gives all rights to their own calendar still reads it.
  const { call } = await ask('list_events', { calendarId: stranger })
  await governor.complete({ ...call, output: { accessRole: 'owner' }, error: null })
  expect(await make('create_event', { calendarId: stranger })).toBe('target-not-authorized')
})

test('in Outlook only the main calendar is known to be the user’s', async () => {
  const create = (input: object) => make('outlook_create_event', { subject: 'Plan', ...input })
  expect(await create({ calendar_id: 'AAMkAD' })).toBe('target-not-authorized')
  expect(await create({})).toBe('succeeded')
})

test('what is typed into a page or drawn for the user is sent to nobody by that', async () => {
  expect(await make('click', { element: 3, value: stranger })).toBe('succeeded')
})

test('a draft can’t change its readers while it is sent', async () => {
  await make('create_draft', { to: friend })
  const [sending, changing] = await Promise.all([
    ask('send_draft', { draftId: 'draft' }),
    ask('update_draft', { draftId: 'draft', to: stranger }),
  ])
  expect([sending.rule, changing.rule]).toEqual(['standing-authority', 'action-already-reserved'])
})

test('after a restart, nobody knows to whom a draft is addressed', async () => {
  await make('create_draft', { to: stranger })
  restart()
  expect(await make('update_draft', { draftId: 'draft', cc: friend })).toBe('succeeded')
  expect(await make('send_draft', { draftId: 'draft' })).toBe('target-not-authorized')
})

const lost = 'socket hang up'
test.each<{ name: string; calls: [string, object, string?][]; ends: string[] }>([
  {
    name: 'a mail is sent once, in whatever order it names its readers',
    calls: [
      ['send_message', { to: [friend, 'bob@partner.org'], subject: 'Hello' }],
      ['send_message', { subject: 'Hello', to: ['bob@partner.org', friend] }],
      ['send_message', { to: [friend], subject: 'Hello' }],
    ],
    ends: ['succeeded', 'duplicate-success', 'succeeded'],
  },
  {
    name: 'a mail that failed can be tried again',
    calls: [
      ['send_message', { to: friend }, 'Mailbox full'],
      ['send_message', { to: friend }],
    ],
    ends: ['failed', 'succeeded'],
  },
  {
    name: 'a mail that may have been sent can’t',
    calls: [
      ['send_message', { to: friend }, lost],
      ['send_message', { to: friend }],
    ],
    ends: ['uncertain', 'action-already-reserved'],
  },
  {
    name: 'a meeting can be accepted again',
    calls: [
      ['respond', { eventId: 'e', response: 'accepted' }],
      ['respond', { eventId: 'e', response: 'declined' }],
      ['respond', { eventId: 'e', response: 'accepted' }],
    ],
    ends: ['succeeded', 'succeeded', 'succeeded'],
  },
  {
    name: 'a draft can be changed back',
    calls: [
      ['create_draft', { body: 'One' }],
      ['update_draft', { draftId: 'draft', body: 'Two' }],
      ['update_draft', { draftId: 'draft', body: 'One' }],
      ['update_draft', { draftId: 'draft', body: 'Two' }],
      ['create_draft', { body: 'One' }],
    ],
    ends: ['succeeded', 'succeeded', 'succeeded', 'succeeded', 'duplicate-success'],
  },
])('$name', async ({ calls, ends }) => {
  const made = []
  for (const [toolName, input, error] of calls) made.push(await make(toolName, input, { error }))
  expect(made).toEqual(ends)
})

test('the user may have deleted the draft of an earlier run', async () => {
  await make('create_draft', { body: 'One' })
  expect(await make('create_draft', { body: 'One' }, { runId: 'later' })).toBe('succeeded')
})

test.each<[RunMode, string, PolicyRule | 'succeeded']>([
  ['daily-briefing', 'reply', 'daily-briefing-read-only'],
  ['daily-briefing', 'search', 'succeeded'],
  ['routine', 'respond', 'capability-not-enabled'],
  ['email-draft-save', 'create_draft', 'succeeded'],
  ['email-draft-save', 'reply', 'capability-not-enabled'],
])('in a run of mode %s, %s ends as %s', async (mode, toolName, end) => {
  expect(await make(toolName, {}, { mode })).toBe(end)
})

test('a refused change is recorded, and nothing of what was written', async () => {
  policy.connectorAuthorities[0]!.writeEnabled = false
  const { denialMessage, receipt } = await ask('reply', { body: 'My password is hunter2' })
  expect(denialMessage).toMatch(/Google Workspace → Gmail and enable Write/)
  expect(receipt).toMatchObject({ status: 'blocked', message: 'connector-write-disabled' })
  policy.connectorAuthorities[0]!.writeEnabled = true
  await make('reply', { body: 'My password is hunter2' })

  const files = (await readdir(folder, { recursive: true })).filter((name) => /json$/.test(name))
  expect(files).toHaveLength(3)
  const texts = await Promise.all(files.map((file) => readFile(join(folder, file), 'utf8')))
  expect(texts.join()).not.toContain('hunter2')
})

test('an account that the user excluded is neither read nor changed', async () => {
  const context = {
    externalAccountId: 'mailbox',
    identityRevisionHash: null,
    providerFamily: 'google-workspace',
    role: 'work',
  } as const
  account = { allowed: false, rule: 'account-excluded', account: context }
  expect(await make('search')).toBe('account-excluded')
  expect(await make('reply')).toBe('account-excluded')
  account = null
  expect(await make('search')).toBe('account-not-authorized')
  expect(receipts.map(({ status, externalAccountId }) => [status, externalAccountId])).toEqual([
    ['blocked', 'mailbox'],
    ['blocked', null],
  ])
})

test('many calls at once don’t get past a limit', async () => {
  policy.communicationDailyLimit = 2
  const asked = await Promise.all([1, 2, 3].map((number) => ask('reply', { number })))
  expect(asked.map(({ rule }) => rule)).toEqual([
    'standing-authority',
    'standing-authority',
    'communication-daily-limit',
  ])
})

test('after many failures everything stops, but clicks that lead nowhere don’t count', async () => {
  policy.anomalyThreshold = 2
  const error = 'Not found'
  for (let click = 0; click < 3; click++) expect(await make('click', {}, { error })).toBe('failed')
  expect(await make('reply', {}, { error })).toBe('failed')
  expect(await make('search')).toBe('succeeded')
  expect(await make('respond', {}, { error: lost })).toBe('uncertain')
  expect(await make('search')).toBe('anomaly-circuit-breaker')
  restart()
  expect(await make('search')).toBe('anomaly-circuit-breaker')
})

test('whoever follows reads hears of each, also when another one fails, and can end them', async () => {
  const heard: unknown[] = []
  let mayRead = true
  const watcher: ReadWatcher = {
    admitRead: () => mayRead,
    readSucceeded: ({ operationKey }, output) => void heard.push([operationKey, output]),
    readFailed: ({ operationKey }, { code }) => void heard.push([operationKey, code]),
  }
  governor.watchReads({ readSucceeded: () => Promise.reject(new Error('No memory')) })
  const stop = governor.watchReads(watcher)
  const key = expect.stringMatching(/^[0-9a-f]{64}$/)
  await make('search', { query: 'a', limit: 1 }, { error: 'Request timed out' })
  await make('search', { limit: 1, query: 'a' })
  mayRead = false
  expect(await make('search')).toBe('routine-read-budget-reached')
  stop()
  expect(await make('search')).toBe('succeeded')
  expect(heard).toEqual([
    [key, 'timeout'],
    [key, { id: 'draft' }],
    [key, 'run-limit'],
  ])
  expect(heard[0]).toEqual([(heard[1] as string[])[0], 'timeout'])
})

test('a run that was cut off is told apart from one that did nothing', async () => {
  await ask('create_draft', { body: 'One' }, { runId: 'cut off' })
  policy.globalPaused = true
  await ask('create_draft', {}, { runId: 'refused' })
  restart()
  expect(await governor.receiptForRun('cut off')).toEqual({ receipt: null, wasAllowed: true })
  expect(await governor.receiptForRun('refused')).toMatchObject({
    receipt: { status: 'blocked', message: 'global-pause' },
    wasAllowed: false,
  })
  expect(await governor.receiptForRun('unknown')).toEqual({ receipt: null, wasAllowed: false })
})

test('only the end of an allowed call is taken', async () => {
  const { call } = await ask('respond')
  const end = { ...call, output: {}, error: null }
  await expect(governor.complete({ ...end, toolCallId: 'other' })).rejects.toThrow('No authorized')
  await expect(governor.complete({ ...end, toolName: 'reply' })).rejects.toThrow('does not match')
  expect(await governor.complete(end)).toMatchObject({ status: 'succeeded' })
  await expect(governor.complete(end)).rejects.toThrow('No authorized')
  expect((await ask('unheard of')).rule).toBe('unrecognized-connector-tool')
})
