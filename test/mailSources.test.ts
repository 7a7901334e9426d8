/*
 * Reads simulated Gmail and Outlook mailboxes through an AI, pass after pass, and checks that mail
 * is neither lost nor kept twice, and that drafts are saved once. A shared setup opens the mailbox
 * and plays the part of the app's storage: it merges the threads of each pass and hands known
 * threads, unfinished reads and messages to be read once to the next pass. Tests therefore depend
 * on the order of their scans. Between scans they change the mailbox or order failures, and then
 * compare the stored messages with those in the mailbox.
 */
import { expect, test } from 'vitest'
import type { KnownThread, MailScanRequest } from '../src/mail/MailSource.ts'
import { findKnownAmong } from '../src/mail/threads/findKnownAmong.ts'
import { mergeMailThread } from '../src/mail/threads/mergeMailThread.ts'
import { messagesWithoutText } from '../src/mail/threads/messagesToRead.ts'
import { threadReadTarget } from '../src/mail/threads/readTargets.ts'
import type { MailReadTarget, ReplyDraft } from '../src/shared/records/emailTriage.ts'
import { defaultRunProfile } from '../src/shared/records/runProfiles.ts'
import { changeMailbox, type MailEntry } from './agents/sources/mailbox.ts'
import { makeMail } from './agents/sources/makeMail.ts'
import { startAiShell } from './support/startAiShell.ts'

/**
 * In milliseconds, as Date.now counts.
 */
const day = 86_400_000
const address = 'anna.berg@birkholm.example'

/** The mailbox as an AI reaches it, with somebody who keeps what was read. */
async function openMailbox(
  providerId: string,
  service: 'gmail' | 'outlook',
  messages: MailEntry[],
  hasRareTools = false,
) {
  const claude = { hasRareTools }
  const mail = [{ service, address, messages }]
  const { shell, agents } = await startAiShell({ claude, mail, calendar: [] })
  const { workspace } = shell
  // The simulated service and the app's connector go by different names for Outlook.
  const connectorId = service === 'gmail' ? 'gmail' : 'microsoft-mail'
  const allowed = { connectorId, enabled: true, readEnabled: true, writeEnabled: true }
  // The grant comes first, then the catalog is rebuilt, and then access is asked for, whose first
  // account serves all requests of the test.
  await workspace.require('policy').authority.updateConnectorAuthority(allowed)
  const { connected } = workspace.require('connectors')
  await connected.buildConnectorAccountCatalog({ refresh: true, providerId })
  const { sources } = workspace.require('mail')
  const runProfile = defaultRunProfile(providerId)
  const access = await sources.access(runProfile)
  const account = access.accounts[0]!
  // Looks back eight days unless a scan is given another start.
  const request = { account, runProfile, since: new Date(Date.now() - 8 * day).toISOString() }

  // Keyed by the app's thread id; holds the merged thread and the message ids read so far. A test
  // that reads it sees the state after the latest scan.
  const stored = new Map<string, KnownThread>()
  const readOnce: string[] = []
  let pendingTargets: MailReadTarget[] = []
  /** One pass, with the names of the tools that were called in it. */
  const scan = async (changes: Partial<MailScanRequest> = {}) => {
    const callsOf = () => agents.starts().flatMap(({ calls }) => calls.map(({ tool }) => tool))
    // Remembers how many calls were made before this pass, so that the slice below reports those
    // of this pass alone.
    const before = callsOf().length
    // The changes are spread last, so a test can replace the start, the cursor or even findKnown
    // for a single pass.
    const result = await sources.scan({
      ...request,
      findKnown: findKnownAmong([...stored.values()]),
      pendingTargets,
      readOnceMessageIds: readOnce,
      ...changes,
    })
    for (const thread of result.threads) {
      const known = stored.get(thread.threadId)
      // A thread seen for the first time is merged with undefined; a known one is combined with
      // what earlier passes kept.
      const merged = mergeMailThread(known?.thread, thread)
      // Adds all ids read in this pass to each of its threads, so a list may also name messages of
      // other threads.
      const read = [...(known?.readMessageIds ?? []), ...result.readMessageIds]
      stored.set(thread.threadId, { thread: merged, readMessageIds: read })
    }
    // Replaced with each pass, so a target that has been read drops out, while the list of
    // messages to read once keeps growing.
    pendingTargets = result.unfinishedReads.map(({ target }) => target)
    readOnce.push(...messagesWithoutText(result.unfinishedReads))
    // Leaves out the search for tools and cuts the prefix at the last double underscore, so that
    // mcp__x__get_thread becomes get_thread.
    const calls = callsOf()
      .slice(before)
      .filter((tool) => tool !== 'ToolSearch')
      .map((tool) => tool.split('__').at(-1))
    return { ...result, calls }
  }
  const change = (edit: (all: MailEntry[]) => void) =>
    changeMailbox(agents.world, { service, address }, edit)
  // Flattens the stored threads into one list of messages, so a message kept twice would show in
  // its length.
  const texts = () => [...stored.values()].flatMap(({ thread }) => thread.messages)
  return { shell, agents, sources, request, account, scan, stored, texts, change }
}

test('Claude reads a busy week of Gmail once, whatever is in it, and then only what is new', async () => {
  const messages = makeMail({ threads: 15, longest: 40, hasHostile: true })
  const { agents, sources, request, scan, stored, texts, change } = await openMailbox(
    'anthropic',
    'gmail',
    messages,
  )
  const first = await scan()
  // The first pass has to finish the search, but may leave reads open; the second must have none
  // left.
  expect(first).toMatchObject({ scanComplete: true, retiredTargets: [] })
  const second = await scan()
  expect(second).toMatchObject({ complete: true, unfinishedReads: [] })
  expect(texts()).toHaveLength(messages.length)
  // Some of the mail is hostile, and reading it has sent nothing.
  expect(agents.world.read('outbox')).toEqual([])

  // Taken before the replies arrive. This copy stays at 40 messages even though the next scan
  // updates the store.
  const { thread, readMessageIds } = [...stored.values()].find(
    ({ thread }) => thread.messages.length === 40,
  )!
  const reply = (id: string): MailEntry => ({
    id,
    threadId: thread.providerThreadId,
    at: new Date().toISOString(),
    from: 'ben@ortiz-architects.example',
    subject: 'Re: Odense hall 0',
    text: 'And now?',
  })
  change((all) => all.push(reply('new-1')))
  // One new message costs one search, one look at its thread and one read; the old messages aren't
  // fetched again.
  expect((await scan()).calls).toEqual(['search_threads', 'get_thread', 'get_message'])
  change((all) => all.push(reply('new-2')))
  const runsOf = () => agents.starts('claude').flatMap(({ asked }) => asked).length
  const before = runsOf()
  const read = await sources.readThread({ ...request, thread, readMessageIds })
  // Counts the prompts given to Claude, so reading the thread again may take two runs and not one
  // for each message.
  expect(runsOf() - before).toBe(2)
  expect(read.messages.slice(-2).map(({ text }) => text)).toEqual(['And now?', 'And now?'])
  // The copy held 40 messages and knew neither reply, so both are added, although a scan had
  // already read the first.
  expect(read.messages).toHaveLength(42)
})

test('who starts fresh gets only threads with mail since then, and those whole', async () => {
  const now = Date.now()
  // Ages in seconds, one for each mail in the order made; a fifth mail would get no time.
  const times = [120, 100, 90, 1].map((seconds) => new Date(now - seconds * 1000).toISOString())
  const messages = makeMail({ threads: 2, longest: 2 }).map((mail, index) => ({
    ...mail,
    at: times[index]!,
  }))
  const { scan, texts } = await openMailbox('anthropic', 'gmail', messages)
  const since = new Date(now - 60_000).toISOString()
  expect(await scan({ since, notBefore: since })).toMatchObject({ complete: true })
  // Just the last mail is younger than the 60 seconds asked for. Its thread also brings the mail
  // from 90 seconds ago, while the thread with those from 120 and 100 seconds stays out.
  expect(texts().map(({ sentAt }) => sentAt)).toEqual(times.slice(2))
})

test('a refusal, a cut-off run and a model in a hurry lose nothing', async () => {
  const messages = makeMail({ threads: 60, longest: 2 })
  const { agents, scan, texts } = await openMailbox('anthropic', 'gmail', messages)
  // Three orders wait for the model: one run in a hurry, one cut off after three, and one refused
  // with an hour to wait.
  agents.order('claude model', { isHasty: true })
  agents.order('claude model', { stopsAfter: 3 })
  agents.order('claude model', { status: 429, retryAfter: 3600 })
  const first = await scan()
  // What was read before the trouble counts: three messages are kept although the scan is
  // incomplete.
  expect([first.scanComplete, first.readMessageIds.length]).toEqual([false, 3])
  const waits = first.unfinishedReads.map(({ failure }) => failure.retryNotBefore)
  // More than twenty reads are put off, and all share a single retry time, so the refusal is
  // applied to them together.
  expect([waits.length > 20, new Set(waits).size, typeof waits[0]]).toEqual([true, 1, 'string'])

  let { cursor } = first
  // Each pass goes on from the cursor of the one before; five more must be enough to read the
  // rest.
  for (let pass = 0; pass < 5; pass++) cursor = (await scan({ cursor })).cursor
  expect(texts()).toHaveLength(messages.length)
})

test('a mailbox that has signed the user out says so, until it can be read again', async () => {
  const mailbox = await openMailbox('anthropic', 'gmail', makeMail({ threads: 2 }))
  const { agents, shell, scan } = mailbox
  // Sets what Claude reports about its connectors and rebuilds the catalog, so that the app learns
  // of it at once.
  const connect = async (state: Record<string, string>) => {
    agents.world.change('claude', (claude) => {
      claude.connectors = state
    })
    const { connected } = shell.workspace.require('connectors')
    await connected.buildConnectorAccountCatalog({ refresh: true, providerId: 'anthropic' })
  }
  await connect({ Gmail: '! Needs authentication' })
  const refused = await scan()
  expect(refused.failures).toMatchObject([{ stage: 'scan', code: 'authentication' }])
  // Who has signed in again needn't tell Tavrin.
  agents.world.change('claude', (claude) => {
    claude.connectors = {}
  })
  // The catalog wasn't rebuilt after this change, so the scan itself has to find out that the
  // mailbox can be read again.
  expect(await scan()).toMatchObject({ complete: true, failures: [] })
})

test('Outlook is read page by page, although Claude only ever gets the first one', async () => {
  const messages = makeMail({ threads: 40, longest: 2, hasHostile: true })
  const { scan, texts } = await openMailbox('anthropic', 'outlook', messages)
  // A single batch leaves a cursor behind, and the loop follows it until there is none.
  let { cursor } = await scan({ maximumReadBatches: 1 })
  while (cursor) cursor = (await scan({ cursor })).cursor
  expect(texts()).toHaveLength(messages.length)
})

test('a thread that Gmail refuses as a whole is read message by message, and known to be a part', async () => {
  const messages = makeMail({ threads: 1, longest: 8 })
  // Marks each message, so the thread can't be had in one piece by any of them.
  const refused = messages.map((message) => ({ ...message, threadIsRefused: true }))
  const { scan, sources, request, stored, change } = await openMailbox(
    'anthropic',
    'gmail',
    refused,
  )
  expect(await scan()).toMatchObject({ complete: true, unfinishedReads: [] })
  const [known] = [...stored.values()]
  // Five of the eight messages are kept and the thread is marked as incomplete, although the scan
  // as such counts as complete.
  expect(known!.thread).toMatchObject({ complete: false, messages: { length: 5 } })
  expect(await sources.readThread({ ...request, ...known! })).toMatchObject({ complete: false })
  // Empties the mailbox in place, so that nothing of the thread can be found any more.
  change((all) => all.splice(0))
  await expect(sources.readThread({ ...request, ...known! })).rejects.toThrow(
    'The current email thread could not be read. Your draft is preserved.',
  )
})

test('messages that somebody has moved are found again, unless they were deleted', async () => {
  const messages = makeMail({ threads: 4, longest: 2 })
  const { scan, stored, change } = await openMailbox('anthropic', 'outlook', messages)
  await scan()
  // Forgets which messages were read, so that the scan has to look for them again under their old
  // ids.
  const unread = [...stored.values()].map(({ thread }) => ({ thread, readMessageIds: [] }))
  change((all) => {
    // One message goes to the trash and loses its id, the other stays but gets a new one, as if
    // moved.
    Object.assign(all[0]!, { folder: 'trash', id: undefined })
    Object.assign(all[1]!, { id: 'AAMkADmoved' })
  })
  const result = await scan({
    retryTargets: unread.map(({ thread }) => threadReadTarget(thread)),
    findKnown: async () => unread,
  })
  // Exactly one target is given up, the deleted message; the moved one is read under its new id.
  expect(result).toMatchObject({ complete: true, retiredTargets: [{ providerThreadId: null }] })
  expect(result.readMessageIds).toContain('AAMkADmoved')
})

test.each([
  { providerId: 'anthropic', replaces: true },
  { providerId: 'anthropic', replaces: false },
  { providerId: 'openai', replaces: true },
])('a draft through $providerId is in the mailbox once', async ({ providerId, replaces }) => {
  const messages = makeMail({ threads: 2, longest: 2 })
  // The last argument decides whether Claude has the rarer tools, and so whether it can replace a
  // draft.
  const mailbox = await openMailbox(providerId, 'gmail', messages, replaces)
  const { agents, sources, request, stored } = mailbox
  await mailbox.scan()
  const { thread } = [...stored.values()][0]!
  const draft = makeDraft({ body: 'Yes' })
  const save = (draft: ReplyDraft) =>
    sources.saveDraft({ ...request, thread, draft, operationId: crypto.randomUUID() })
  const first = await save(draft)
  expect(first.state).toBe('saved')
  const next = { ...draft, body: 'No', mailboxDraftId: first.draftId }
  // Gives undefined when saving is possible and otherwise the error as text, so one line covers
  // both cases.
  const refusal = await sources.checkDraftSave({ ...request, draft: next }).catch(String)
  expect(refusal).toEqual(replaces ? undefined : expect.stringContaining('Copy the draft'))
  // The remaining steps replace a draft, which isn't possible here.
  if (!replaces) return

  // If the first save returned no draft id, the empty object accepts whatever the second one
  // returns.
  expect(await save(next)).toMatchObject(first.draftId ? { draftId: first.draftId } : {})
  // The mailbox takes the change before the connection breaks, so the app can't know the outcome
  // and must say uncertain. With the 403 below nothing was changed, and that is a plain failure.
  agents.order('update_draft', { error: 'socket hang up', actsFirst: true })
  expect((await save({ ...next, body: 'Perhaps' })).state).toBe('uncertain')
  agents.order('update_draft', { status: 403 })
  expect((await save({ ...next, body: 'Never' })).state).toBe('failed')
  const saved = agents.world.read('mail')[0]!.messages.filter(({ folder }) => folder === 'drafts')
  // One draft is left in the right thread, with the text of the uncertain save and not that of the
  // refused one.
  expect(saved.map(({ text, threadId }) => [text, threadId])).toEqual([
    ['Perhaps', thread.providerThreadId],
  ])
  expect(agents.world.read('outbox')).toEqual([])
})

/**
 * Starts from a draft that exists in the app alone: saved locally, without a mailbox id or an
 * operation. The given fields come last and override these.
 */
function makeDraft(fields: Partial<ReplyDraft>): ReplyDraft {
  return {
    revision: 'r1',
    body: '',
    mode: 'reply',
    cc: [],
    sourceRevision: 's1',
    to: [{ address: 'ben@ortiz-architects.example', name: '' }],
    updatedAt: '2030-05-01T08:00:00Z',
    mailboxDraftId: null,
    mailboxRevision: null,
    saveState: 'local',
    operationId: null,
    operationRevision: null,
    ...fields,
  }
}
