/*
 * Guards the table of channels as a whole: how many channels each family has, that loading a
 * channel alone gives the same entry as the full table, and which payloads the schemas take or
 * refuse. Accepted payloads are typed by their channel and compared with what parsing yields,
 * defaults included. Refused ones are typed loosely, since many of them would not compile
 * otherwise.
 */
import { describe, expect, test } from 'vitest'
import { ChannelContract, type RequestChannel, type RequestInput } from './ChannelContract.ts'
import { loadChannel } from './loadChannel.ts'

// A name that two families share would silently lose one of its channels.
test('holds every channel of every family', () => {
  const counts: Record<string, { requests: number; events: number }> = {}
  for (const [channel, entry] of Object.entries(ChannelContract)) {
    // The family is the text before the first dot: 'runtime.conversations.list' has it at index 7
    // and counts as 'runtime', although that channel comes from conversationChannels.
    const family = channel.slice(0, channel.indexOf('.'))
    counts[family] ??= { requests: 0, events: 0 }
    counts[family]['request' in entry ? 'requests' : 'events']++
  }
  // These counts go by prefix and not by source file, so one entry can sum several files. Adding
  // or removing a channel means changing its number here.
  expect(counts).toEqual({
    app: { requests: 4, events: 2 },
    legal: { requests: 1, events: 1 },
    external: { requests: 1, events: 0 },
    settings: { requests: 9, events: 2 },
    dashboard: { requests: 4, events: 0 },
    'value-metrics': { requests: 2, events: 1 },
    announcements: { requests: 4, events: 2 },
    feedback: { requests: 8, events: 1 },
    reporting: { requests: 2, events: 0 },
    diagnostics: { requests: 9, events: 2 },
    dictation: { requests: 3, events: 0 },
    workspace: { requests: 15, events: 3 },
    memory: { requests: 12, events: 0 },
    library: { requests: 18, events: 1 },
    backup: { requests: 5, events: 1 },
    health: { requests: 19, events: 1 },
    runtime: { requests: 48, events: 3 },
    conversation: { requests: 9, events: 0 },
    connectors: { requests: 4, events: 0 },
    policy: { requests: 3, events: 0 },
    setup: { requests: 26, events: 2 },
    workingPicture: { requests: 7, events: 0 },
    routines: { requests: 22, events: 5 },
    obligations: { requests: 21, events: 0 },
    briefing: { requests: 3, events: 1 },
    calendar: { requests: 3, events: 1 },
    email: { requests: 8, events: 1 },
    linkedin: { requests: 15, events: 2 },
  })
})

const attachment = {
  id: 'file-1',
  kind: 'file',
  label: 'Plan.pdf',
  detail: 'PDF, 2 pages',
} as const
/**
 * A complete profile, so that the empty prompt is the only thing wrong where a case expects
 * exactly one message.
 */
const profile = { providerId: 'anthropic', modelId: null, reasoningOptionId: null }
/**
 * Names no date on purpose: cases add one date to be accepted, or none or two to be refused.
 */
const briefing = { routineId: 'daily-briefing', rebuild: true } as const

test('each channel can be loaded with its family alone', async () => {
  for (const [channel, entry] of Object.entries(ChannelContract)) {
    // Compares by identity: an equal copy of the entry would not pass.
    expect(await loadChannel(channel), channel).toBe(entry)
  }
  // The family exists but has no such channel; the answer is undefined, not an error.
  expect(await loadChannel('memory.forget')).toBeUndefined()
  // Plain objects inherit 'constructor', so a careless lookup of the family by name would find
  // something here.
  expect(await loadChannel('constructor.name')).toBeUndefined()
})

describe('requests', () => {
  // Ties the payload to its channel at compile time. The third argument is needed only where
  // parsing adds to the payload, as with 'library.read', which gains offset 0 and limit 50.
  const accepts = <C extends RequestChannel>(
    channel: C,
    payload: RequestInput<C>,
    received: unknown = payload,
  ) => ({ channel, payload, received })

  test.each([
    // An update changes only what it names: a default in it would overwrite the user's choice.
    accepts('settings.update', { appearance: 'dark' }),
    accepts('settings.background.update', {}),
    accepts('library.read', { itemId: 'a' }, { itemId: 'a', offset: 0, limit: 50 }),
    accepts('obligations.review.today', {}, { cursor: null, limit: 100 }),
    accepts('health.adjudicate', {}),
    accepts('runtime.start', { prompt: ' ', contexts: [attachment] }),
    accepts('runtime.setup.authentication', { providerId: 'anthropic', action: 'inspect' }),
    accepts('routines.runNow', { ...briefing, targetIds: ['2024-05-01'] }),
    accepts(
      'routines.runNow',
      { routineId: 'email-triage' },
      { routineId: 'email-triage', targetIds: [] },
    ),
  ])('$channel takes $payload', ({ channel, payload, received }) => {
    expect(ChannelContract[channel].request.parse(payload)).toEqual(received)
  })

  const noMessage = 'Enter a message or add an attachment.'
  const oneDate = 'Rebuild requires one Daily Briefing date'
  // A case without a message only has to be refused; one with a message must fail for that reason
  // alone.
  test.each<{ channel: RequestChannel; payload: object; message?: string }>([
    { channel: 'workspace.open', payload: { path: '/a', workspaceId: 'a', mode: 'open' } },
    {
      channel: 'legal.accept',
      payload: { termsVersion: '2020-01-01.1', privacyVersion: '2020-01-01.1' },
    },
    { channel: 'runtime.start', payload: { prompt: ' \n' }, message: noMessage },
    {
      channel: 'runtime.queue.enqueue',
      payload: { prompt: '', conversationId: 'a', runProfile: profile },
      message: noMessage,
    },
    { channel: 'runtime.queue.enqueue', payload: { prompt: 'Hello', conversationId: 'a' } },
    { channel: 'runtime.setup.authentication', payload: { providerId: 'a', action: 'open' } },
    { channel: 'runtime.conversations.emptyTrash', payload: { confirmation: 'yes' } },
    { channel: 'routines.runNow', payload: briefing, message: oneDate },
    {
      channel: 'routines.runNow',
      payload: { ...briefing, targetIds: ['2024-05-01', '2024-05-02'] },
      message: oneDate,
    },
    {
      channel: 'routines.runNow',
      payload: { routineId: 'email-triage', rebuild: true, targetIds: ['2024-05-01'] },
      message: oneDate,
    },
    {
      channel: 'policy.update',
      payload: {
        allowedRecipients: [],
        allowedDomains: [],
        communicationDailyLimit: 10,
        calendarMutationDailyLimit: 10,
        globalPaused: false,
      },
    },
  ])('$channel refuses $payload', ({ channel, payload, message }) => {
    // safeParse returns the error instead of throwing it, so that its issues can be examined.
    const { error } = ChannelContract[channel].request.safeParse(payload)
    expect(error?.issues.length).toBeGreaterThan(0)
    // The whole list is compared, so a second issue beside the expected one fails the case too.
    if (message) expect(error?.issues.map((issue) => issue.message)).toEqual([message])
  })
})

test('a workspace event without memory changes says so', () => {
  const { event: record } = ChannelContract['workspace.event']
  const event = { type: 'changed', path: '/a/b.md', documentId: null }
  expect(record.parse(event)).toEqual({ ...event, memoryChanges: [], memoryRefresh: 'none' })
  // One event may not carry as many as 2001 memory changes.
  const memoryChanges = Array(2001).fill({ type: 'deleted', documentId: 'a' })
  expect(record.safeParse({ ...event, memoryChanges }).success).toBe(false)
})
