/*
 * Drives CodexMailSource against a simulated Gmail or Outlook mailbox and checks what scans,
 * thread reads and draft saves report. Every tool call passes through box.meddle, where a test can
 * drop messages from an answer, count calls or throw in place of the mailbox. Tests then compare
 * the result with the calls made or with the ids that remain unread. Each test opens its own
 * mailbox, so nothing carries over between them.
 */
import { expect, test } from 'vitest'
import { codexGmail } from '../../../test/agents/sources/codexGmail.ts'
import { codexOutlook } from '../../../test/agents/sources/codexOutlook.ts'
import { changeMailbox, type MailEntry } from '../../../test/agents/sources/mailbox.ts'
import { SourceError } from '../../../test/agents/sources/SourceTool.ts'
import { World } from '../../../test/agents/World.ts'
import { writeWorld } from '../../../test/agents/writeWorld.ts'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import type { MailAccount, MailThread, ReplyDraft } from '../../shared/records/emailTriage.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import { CodexMailSource } from './CodexMailSource.ts'

type Answer = Record<string, unknown> & { responses?: { id: string }[] }
/** Sees each answer of the mailbox before the source does. */
type Meddle = (operation: string, answer: () => Answer) => Answer

/**
 * Must be an OpenAI profile, since the source refuses others before it calls a tool.
 */
const runProfile = defaultRunProfile('openai')
const since = '2030-05-01T00:00:00Z'

/**
 * Builds a source whose tools work on a written world instead of a network. The returned calls,
 * box and change stay connected to that source, so a test can alter its behaviour between two
 * requests.
 */
async function openMailbox(service: 'gmail' | 'outlook', messages: MailEntry[]) {
  const folder = await makeTestFolder()
  const address = 'anna@birkholm.example'
  writeWorld(folder, { mail: [{ service, address, messages }] })
  const world = new World(folder)
  const change = (edit: (all: MailEntry[]) => void) =>
    changeMailbox(world, { service, address }, edit)
  // With all that the entries leave out.
  change(() => {})
  const account: MailAccount = {
    accountId: service,
    address,
    provider: service === 'gmail' ? 'gmail' : 'microsoft-mail',
    canSaveDraft: true,
  }
  const calls: string[] = []
  // An object rather than two variables: the source reads both fields anew at each call, so a test
  // can replace them after the source has been built.
  const box = { meddle: ((_, answer) => answer()) as Meddle, wasAllowed: false }
  const source = new CodexMailSource({
    getAccess: async () => ({ accounts: [account], state: 'ready' }),
    async call({ toolName, input }) {
      // Tool names look like mcp__codex_gmail__search_email_ids. Splitting at double underscores
      // leaves search_email_ids whole, because the operation itself has single ones.
      const operation = toolName.split('__').at(-1)!
      // Noted before the answer is made, so a call that fails is counted too.
      calls.push(operation)
      const tools = service === 'gmail' ? codexGmail : codexOutlook
      const context = { world, tool: toolName, address }
      // Runs the tool only when meddle asks for it. A meddle that throws first leaves the mailbox
      // untouched.
      const answer = () => tools[operation]!.call(input, context) as Answer
      return { structuredContent: box.meddle(operation, answer) }
    },
    recordedSave: async () => ({ receipt: null, wasAllowed: box.wasAllowed }),
  })
  return { source, calls, change, box, request: { account, runProfile, since } }
}

/**
 * Times lie one minute apart, beginning a minute after since, so every message falls into the
 * period. Subjects repeat after five: with seven messages, m0 and m5 share Topic 0, and m1 and m6
 * share Topic 1.
 */
const makeMessages = (count: number): MailEntry[] =>
  Array.from({ length: count }, (_, index) => ({
    at: new Date(Date.parse(since) + (index + 1) * 60_000).toISOString(),
    from: 'Ben <ben@ortiz.example>',
    subject: `Topic ${index % 5}`,
    text: `Text ${index}`,
    id: `m${index}`,
  }))

test('only new messages are read, and one that an answer lacks is asked for again', async () => {
  const { source, calls, request, box } = await openMailbox('gmail', makeMessages(45))
  let isLacking = true
  box.meddle = (operation, answer) => {
    const { responses, ...rest } = answer()
    if (operation !== 'batch_read_email' || !isLacking) return { responses, ...rest }
    // Lowered after the first batch, so the message missing there is present when it is asked for
    // again.
    isLacking = false
    return { responses: responses!.slice(1), ...rest }
  }
  const saved: number[] = []
  const onCheckpoint = ({ readMessageIds }: { readMessageIds: string[] }) => {
    saved.push(readMessageIds.length)
  }
  const first = await source.scan({ ...request, onCheckpoint })
  expect(first).toMatchObject({ complete: true, progress: { completed: 45 }, unfinishedReads: [] })
  // Batches hold up to 20 messages. The first yields 19 because one was dropped, the second brings
  // 39, the last five make 44, and the repeated request completes 45. The leading 0 is a
  // checkpoint before anything was read.
  expect(saved).toEqual([0, 19, 39, 44, 45])

  // Emptied in place, because the source keeps pushing into this same array.
  calls.length = 0
  const known = first.threads.map((thread) => ({ thread, readMessageIds: first.readMessageIds }))
  const second = await source.scan({ ...request, findKnown: async () => known })
  // With every message known, listing the ids is enough: no batch is read and no thread is
  // returned.
  expect([second.complete, second.threads, calls]).toEqual([true, [], ['search_email_ids']])
})

test('a message that is gone holds nothing up for ever', async () => {
  const { source, request, box } = await openMailbox('gmail', makeMessages(3))
  // Unlike a single lapse, m1 is left out of every batch, so asking again within the scan can't
  // help.
  box.meddle = (operation, answer) =>
    operation === 'batch_read_email'
      ? { responses: answer().responses!.filter(({ id }) => id !== 'm1') }
      : answer()
  const first = await source.scan(request)
  expect(first.unfinishedReads).toMatchObject([
    { target: { messageIds: ['m1'] }, failure: { issue: 'missing-item' } },
  ])
  const pendingTargets = first.unfinishedReads.map(({ target }) => target)
  // m2 can still be read, so its target must not turn up among the retired ones.
  const again = {
    ...request,
    pendingTargets: [...pendingTargets, { providerThreadId: null, messageIds: ['m2'] }],
  }
  // Naming m1 as already read once lets the scan give up its target instead of carrying it along
  // again.
  const second = await source.scan({ ...again, readOnceMessageIds: ['m1'] })
  expect(second).toMatchObject({ complete: true, retiredTargets: pendingTargets })
})

test('whoever limits one read of a mailbox limits them all, and what was read stays', async () => {
  const { source, request, box } = await openMailbox('gmail', makeMessages(60))
  let reads = 0
  box.meddle = (operation, answer) => {
    // The first batch of 20 succeeds and the second is refused. A third would raise reads to 3, so
    // the expected 2 proves that it was never sent.
    if (operation === 'batch_read_email' && ++reads === 2) {
      throw new RoutineStageError('rate-limit', 'Wait', { retryNotBefore: '2999-01-01T00:00:00Z' })
    }
    return answer()
  }
  const { readMessageIds, unfinishedReads, cursor } = await source.scan(request)
  // The page lists 50 of the 60 messages: 20 are read and 30 remain unfinished. The cursor isn't
  // null because ten more have yet to be listed.
  expect([readMessageIds.length, unfinishedReads.length, reads, cursor === null]).toEqual([
    20,
    30,
    2,
    false,
  ])
  // A set of one time shows that messages never asked for wait as long as those refused. The time
  // comes back with milliseconds.
  const times = new Set(unfinishedReads.map(({ failure }) => failure.retryNotBefore))
  expect(times).toEqual(new Set(['2999-01-01T00:00:00.000Z']))
})

test('a position that the mailbox has forgotten begins the list anew', async () => {
  const { source, request } = await openMailbox('gmail', makeMessages(3))
  // The mailbox never gave out this cursor. All three messages must still arrive, with no cursor
  // left over.
  const { readMessageIds, cursor } = await source.scan({ ...request, cursor: 'old' })
  expect([readMessageIds.length, cursor]).toEqual([3, null])
})

test('a thread is read with all that came since, and a draft is no mail', async () => {
  const gmail = await openMailbox('gmail', makeMessages(7))
  const { threads } = await gmail.source.scan(gmail.request)
  // Finds the pair m0 and m5, the first two with the same subject.
  const thread = threads.find(({ messages }) => messages.length === 2)!
  gmail.change((all) => {
    // Copies m0 into the same thread a day later. The entry with null text must still count as
    // read, while the one in the drafts folder must not appear.
    const later = { ...all[0]!, at: '2030-05-02T00:00:00Z', threadId: thread.providerThreadId }
    all.push({ ...later, id: 'new', text: null }, { ...later, id: 'draft', folder: 'drafts' })
  })
  const read = await gmail.source.readThread({ ...gmail.request, thread })
  expect(read.messages.map(({ messageId }) => messageId)).toEqual(['m0', 'm5', 'new'])

  const drafts = [{ ...makeMessages(1)[0]!, id: 'draft', folder: 'drafts' as const }]
  const outlook = await openMailbox('outlook', [...makeMessages(2), ...drafts])
  // The retry names two of the three entries, so m1 stays unread. The draft is retired rather than
  // reported as unfinished.
  const retryTargets = [{ providerThreadId: null, messageIds: ['m0', 'draft'] }]
  expect(await outlook.source.scan({ ...outlook.request, retryTargets })).toMatchObject({
    readMessageIds: ['m0'],
    retiredTargets: [{ messageIds: ['draft'] }],
    complete: true,
  })
})

test('a save that never reached the mailbox has failed, any other may have worked', async () => {
  const { source, request, box } = await openMailbox('gmail', makeMessages(1))
  const [thread] = (await source.scan(request)).threads as [MailThread]
  // Holds just the fields that building the Gmail draft call looks at, hence the cast.
  const draft = {
    body: 'Yes',
    mode: 'reply',
    to: [],
    cc: [],
    mailboxDraftId: null,
  } as never as ReplyDraft
  const save = () => source.saveDraft({ ...request, thread, draft, operationId: 'save-1' })
  // The same error is thrown for both saves, so the differing states come from wasAllowed alone.
  box.meddle = () => {
    throw new SourceError(500, 'No answer')
  }
  expect(await save()).toMatchObject({ state: 'failed' })
  box.wasAllowed = true
  expect(await save()).toMatchObject({ state: 'uncertain' })
  // The provider is checked before any tool is called, so this message appears and not the error
  // from meddle.
  await expect(
    source.scan({ ...request, runProfile: defaultRunProfile('anthropic') }),
  ).rejects.toThrow('This connection belongs to another AI provider.')
})
