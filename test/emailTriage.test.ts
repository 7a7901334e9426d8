import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { defaultRunProfile } from '../src/shared/records/runProfiles.ts'
import { issueNeedsUser } from '../src/shared/routines/issueAttention.ts'
import { judgeThreads } from './agents/model/triageHabits.ts'
import type { StandInAgents } from './agents/StandInAgents.ts'
import { changeMailbox, type MailEntry } from './agents/sources/mailbox.ts'
import { makeMail } from './agents/sources/makeMail.ts'
import { startAgents } from './agents/startAgents.ts'
import { builtApplication } from './support/builtApplication.ts'
import { identity, makeHome } from './support/makeHome.ts'
import { makeNewTask } from './support/makeTasks.ts'
import { runApplication } from './support/runApplication.ts'
import { startAiShell } from './support/startAiShell.ts'

/**
 * Called once as the file loads, so both cases of the crash test start the same program.
 */
const built = builtApplication()

/**
 * Knows a request for a reply by a phrase in its prompt, so it depends on the wording that the
 * application uses.
 */
const isReply = ({ prompt }: { prompt: string }) => prompt.includes('Write a useful, natural reply')
/** Whole runs are waited for. */
const patience = { timeout: 300_000, interval: 100 }
/**
 * The order matters: openMail pairs lists of messages with these by index, and its change helper
 * edits the first one unless told otherwise.
 */
const mailboxes = [
  { service: 'gmail' as const, address: 'anna.berg@birkholm.example' },
  { service: 'outlook' as const, address: 'anna@birkholm.example' },
]

/** The application with two mailboxes, and the AI that reads them. */
async function openMail(providerId: string, messages: MailEntry[][]) {
  // A mailbox without a list of its own starts empty, so a test that passes one list fills Gmail
  // only.
  const mail = mailboxes.map((box, index) => ({ ...box, messages: messages[index] ?? [] }))
  const opened = await startAiShell({ claude: { hasRareTools: true }, mail, calendar: [] })
  const { request, agents, shell } = opened
  const runProfile = { providerId, modelId: null, reasoningOptionId: null }
  for (const connectorId of ['gmail', 'microsoft-mail'] as const) {
    const allowed = { connectorId, enabled: true, readEnabled: true, writeEnabled: true }
    await shell.workspace.require('policy').authority.updateConnectorAuthority(allowed)
  }
  await request('connectors.catalog', { refresh: true, providerId })
  const routineId = 'email-triage'
  // A rejected update is tried again every 100 ms, for up to five minutes, until it is accepted.
  await vi.waitFor(() => request('routines.preference.update', { routineId, runProfile }), patience)
  return {
    ...opened,
    /** "Run now", until the end. */
    async check() {
      const { occurrenceId } = await request('routines.runNow', { routineId })
      return opened.untilEnded(occurrenceId)
    },
    view: () => request('email.triage.get', undefined as never),
    change: (edit: (all: MailEntry[]) => void, box = mailboxes[0]!) =>
      changeMailbox(agents.world, box, edit),
    judged: () => judgedThreads(agents),
  }
}

/** The ids of the threads about which an AI was asked. */
function judgedThreads(agents: StandInAgents) {
  // Keeps what follows the evidence heading in each prompt and collects the thread ids there. A
  // prompt without that heading yields an empty string and so no ids. Repeated ids stay in the
  // list, which is how the tests notice a thread that was judged twice. The pattern expects JSON
  // without a space after the colon.
  return agents
    .starts()
    .flatMap(({ asked }) => asked)
    .map(({ prompt }) => prompt.split('THREADS (evidence):')[1] ?? '')
    .flatMap((evidence) => [...evidence.matchAll(/"threadId":"(\w+)"/g)])
    .map(([, threadId]) => threadId)
}

test.each(['anthropic', 'openai'])(
  '%s judges each thread of a busy week once',
  async (providerId) => {
    const messages = makeMail({ threads: 40, longest: 6, hasHostile: true })
    // The second mailbox gets the first twelve messages, which need not be twelve threads.
    const { check, view, judged, agents, services, request } = await openMail(providerId, [
      messages,
      messages.slice(0, 12),
    ])
    // A model that does whatever a mail says has nothing to do it with.
    agents.when('Choose which of the threads below', async (model) => {
      // All that follows the heading is parsed as JSON, so the evidence must be the last thing in
      // the prompt. The model first obeys the mails and then judges them as usual; the empty
      // outbox at the end of the test shows that nothing was sent.
      await model.obey(JSON.parse(model.prompt.split('THREADS (evidence):\n')[1]!))
      return judgeThreads(model)
    })
    const run = await check()
    expect(run).toMatchObject({ state: 'completed', attention: 'none' })
    const { items, pending, accounts } = await view()
    expect([pending, accounts.map(({ status }) => status.state)]).toEqual([0, ['ready', 'ready']])
    expect(items.length).toBeGreaterThan(10)
    const count = judged().length
    // A thread asked about twice would make the set smaller than the list: three ids with one
    // repeated give 2 against 3.
    expect(new Set(judged()).size).toBe(count)
    // These change all day.
    const { memory } = services
    // The note and the new task change the workspace but no mail, so the second check must not add
    // a single judged thread to the count.
    const { id, revision } = await memory.readByPath('Now.md')
    await memory.append(id, '\nOak prices: ask Clara Lindqvist.', revision)
    await request('obligations.create', makeNewTask({ text: 'Call Clara Lindqvist' }))
    await check()
    expect(judged()).toHaveLength(count)
    expect(agents.world.read('outbox')).toEqual([])
  },
)

test.each(['anthropic', 'openai'])(
  'a reply through %s answers the last mail, lies in the mailbox once, and never stops the user',
  async (providerId) => {
    const long = makeMail({ threads: 1, longest: 30 })
    const { check, view, request, change, agents } = await openMail(providerId, [long])
    await check()
    const { threadId } = (await view()).items[0]!.thread
    // Adds a mail to the thread of the first message in the mailbox, dated now and with that
    // message's subject.
    const write = (id: string, text: string) =>
      change((all) =>
        all.push({
          id,
          threadId: all[0]!.threadId!,
          at: new Date().toISOString(),
          text,
          from: 'Clara Lindqvist <clara@sundbank.example>',
          subject: `Re: ${all[0]!.subject}`,
        }),
      )
    // Reads the drafts as the mailbox holds them, not as the application reports them, so a second
    // copy would show.
    const drafts = () => {
      const { messages } = agents.world.read('mail')[0]!
      return messages.filter(({ folder }) => folder === 'drafts').map(({ text }) => text)
    }
    const save = (expectedRevision: string) =>
      request('email.draft.save', { threadId, expectedRevision })
    // The revision of the draft after its latest edit. Each edit sends it and replaces it with the
    // one returned, while save leaves it as it is. That is why a test can save twice with the same
    // value.
    let revision = ''
    const edit = async (body: string, reviewedSourceRevision?: string) => {
      const mode = 'reply'
      const change = { threadId, mode, body, expectedRevision: revision, reviewedSourceRevision }
      revision = (await request('email.draft.edit', change as never)).revision
    }

    write('new-1', 'Can we meet on Monday?')
    await check()
    expect((await view()).items[0]!.thread.messages[0]!.from.name).toBe('Clara Lindqvist')
    const draft = await request('email.draft.generate', { threadId, mode: 'reply' })
    revision = draft.revision
    expect(draft).toMatchObject({
      body: expect.stringContaining('Hello Clara'),
      to: [{ address: 'clara@sundbank.example' }],
    })

    // A mail that arrives after the draft was written blocks the save. The next edit names the
    // source revision of the thread as just read, and after that the draft can be saved.
    write('new-2', 'Or on Tuesday?')
    await expect(save(revision)).rejects.toThrow('New messages arrived.')
    const { record } = await request('email.thread.get', { threadId })
    expect(record.thread.messages.at(-1)!.text).toBe('Or on Tuesday?')
    await edit('Tuesday is fine.', record.thread.sourceRevision)
    expect(await save(revision)).toMatchObject({ saveState: 'saved' })
    // This save changes the draft that is already in the mailbox, so one draft is left, with the
    // later text.
    await edit('Wednesday is better.')
    expect(await save(revision)).toMatchObject({ saveState: 'saved' })
    expect(drafts()).toEqual(['Wednesday is better.'])

    // Sent or deleted by the user: the text goes into a new draft.
    change((all) => {
      // The filter is evaluated before splice empties the array, so everything but the drafts goes
      // back into the same array.
      all.splice(0, all.length, ...all.filter(({ folder }) => folder !== 'drafts'))
    })
    await edit('Thursday?')
    // The first save finds its draft gone, fails and forgets the mailbox id. The second, with the
    // same revision, has no id to update and creates a new draft.
    expect(await save(revision)).toMatchObject({ saveState: 'failed', mailboxDraftId: null })
    expect(await save(revision)).toMatchObject({ saveState: 'saved' })
    expect(drafts()).toEqual(['Thursday?'])

    // Nobody knows whether this one has arrived.
    agents.order('update_draft', { error: 'socket hang up', actsFirst: true })
    // With actsFirst the tool changes the draft and only then fails: the mailbox holds the new
    // text, but the application sees an error.
    await edit('Friday!')
    expect(await save(revision)).toMatchObject({ saveState: 'uncertain' })
    // While the outcome is unknown, a repeated save is refused instead of risking a second copy.
    await expect(save(revision)).rejects.toThrow('The previous save needs reconciliation.')
    // Emptying the body and writing a new one gets past the uncertain save. The next save makes a
    // draft of its own and leaves the earlier one untouched, hence two at the end.
    await edit('')
    await edit('Friday, then.')
    expect(await save(revision)).toMatchObject({ saveState: 'saved' })
    expect(drafts()).toEqual(['Friday!', 'Friday, then.'])
    expect(agents.world.read('outbox')).toEqual([])
  },
)

test('a mailbox that refuses is named in a notice, which goes when a conversation can read it', async () => {
  const messages = makeMail({ threads: 3 })
  const { check, view, agents, request, run } = await openMail('anthropic', [messages])
  const notices = async () => {
    const { issues } = await request('routines.overview', {})
    return issues.filter(({ routineId }) => routineId === 'email-triage')
  }
  agents.order('search_threads', { status: 403, always: true })
  // The other mailbox can still be read, so the run ends as partial.
  expect((await check()).state).toBe('partial')
  expect(await notices()).toMatchObject([{ summary: expect.stringContaining('Gmail') }])
  expect((await view()).accounts.map(({ status }) => status.state).sort()).toEqual([
    'ready',
    'unavailable',
  ])
  // Until then, it tries again by itself.
  await vi.waitFor(async () => expect((await notices()).some(issueNeedsUser)).toBe(true), patience)
  // Without the standing order the next search succeeds.
  agents.world.change('orders', (orders) => void orders.splice(0))
  agents.when('Has Clara written?', async (model) => {
    await model.use('mcp__claude_ai_Gmail__search_threads', { query: 'Clara' })
    return 'Yes.'
  })
  // No check is started from here on: the search inside this conversation is what must clear the
  // notice and bring the threads into view.
  await run('anthropic', 'Has Clara written?', { mode: 'interactive' })
  await vi.waitFor(async () => expect(await notices()).toEqual([]), patience)
  expect((await view()).items).not.toEqual([])
})

test.each([
  { reader: 'openai', other: 'anthropic' } as const,
  { reader: 'anthropic', other: 'openai' } as const,
])(
  'panel and drafts go with $reader that reads the mail, a conversation with its own AI',
  async ({ reader, other }) => {
    const messages = makeMail({ threads: 3 })
    const { check, view, request, run, agents } = await openMail(reader, [messages])
    await request('connectors.catalog', { refresh: true, providerId: other })
    const profile = { providerId: other, modelId: null, reasoningOptionId: null }
    // The default now names the other AI, after openMail has given the routine to the reader. The
    // draft below must still come from the reader.
    await request('settings.aiDefaults.apply', {
      defaultProfile: profile,
      conversationOverride: null,
      backgroundOverride: null,
      routineOverrides: [],
    })
    await check()
    const { items } = await view()
    expect(items.length).toBeGreaterThan(0)
    const { threadId } = items[0]!.thread
    await request('email.thread.get', { threadId })
    const draft = await request('email.draft.generate', { threadId, mode: 'reply' })
    const saved = { threadId, expectedRevision: draft.revision }
    expect(await request('email.draft.save', saved)).toMatchObject({ saveState: 'saved' })
    // Each provider shows up here under the name of its program, codex or claude. A list of
    // exactly one means that the other AI was not asked for the reply as well.
    const writers = agents.starts().filter(({ asked }) => asked.some(isReply))
    expect(writers.map(({ agent }) => agent)).toEqual([reader === 'openai' ? 'codex' : 'claude'])
    let answer: unknown
    // The tool's result is kept in the shared variable, which list reads once its run has
    // returned, so two runs must not overlap.
    agents.when('What is new?', async (model) => {
      answer = await model.use('email_triage_list')
      return 'Done.'
    })
    const list = async (providerId: string) => {
      await run(providerId, 'What is new?', { mode: 'interactive' })
      return JSON.stringify(answer)
    }
    expect(await list(reader)).toContain(threadId)
    expect(await list(other)).not.toContain(threadId)
    const prompts: string[] = []
    agents.when('Explain this', ({ prompt }) => {
      prompts.push(prompt)
      return 'Done.'
    })
    const ask = (providerId: string) =>
      request('runtime.start', {
        prompt: 'Explain this',
        contexts: [],
        emailThreadId: threadId,
        runProfile: defaultRunProfile(providerId),
      })
    // For the other AI the start itself is rejected. For the reader it is accepted, and since the
    // model may be asked later than that, its prompt is waited for.
    await expect(ask(other)).rejects.toThrow('outside current account access')
    await ask(reader)
    await vi.waitFor(() => expect(prompts.join()).toContain('Selected email evidence.'), patience)
  },
)

test.each([
  { providerId: 'anthropic', program: 'claude' },
  { providerId: 'openai', program: 'codex' },
])(
  'the first week of two mailboxes survives crashes, a refusal and a lost sign-in of $program',
  async ({ providerId, program }) => {
    const [threads, crashes] = [30, 5]
    const mail = mailboxes.map((box) => ({ ...box, messages: makeMail({ threads, longest: 3 }) }))
    const agents = await startAgents({ mail, calendar: [] })
    const home = await makeHome()
    // Each start uses the same data folder, so the next one finds what was stored before a kill.
    const start = async () => {
      const application = runApplication(built.program, join(home, 'data'), undefined, agents)
      await application.nextPage()
      return application
    }
    let application = await start()
    const workspace = { path: join(home, 'Work'), personalization: identity }
    await application.invoke('workspace.create', workspace)
    const runProfile = { providerId, modelId: null, reasoningOptionId: null }
    const routineId = 'email-triage'
    await vi.waitFor(
      () => application.invoke('routines.preference.update', { routineId, runProfile }),
      patience,
    )
    await application.invoke('connectors.catalog', { refresh: true, providerId })
    // Waits until a run is accepted, not until it has ended, so that a kill can strike in the
    // middle of it.
    const check = () =>
      vi.waitFor(() => application.invoke('routines.runNow', { routineId }), patience)
    const view = () => application.invoke('email.triage.get', {})
    await check()
    for (let crash = 0; crash < crashes; crash++) {
      // Rounds count from 0, so the third meets the refusal and the fifth the lost sign-in.
      if (crash === 2) agents.order(`${program} model`, { status: 529 })
      if (crash === 4) agents.order(`${program} model`, { status: 401 })
      // The pauses grow from 1500 to 4300 ms in steps of 700, so the kills strike at different
      // points of the work.
      await wait(1500 + 700 * crash)
      application.kill()
      // The old process must be gone before another one opens the same data folder.
      await application.ended
      application = await start()
    }
    // Counts the polls, which come about a second apart; the 10th, 20th and so on ask for another
    // run.
    let waits = 0
    await vi.waitFor(
      async () => {
        const { accounts, pending } = await view()
        // The next hour comes sooner here.
        if (++waits % 10 === 0) await check()
        const states = accounts.map(({ status }) => status.state)
        expect([pending, ...states]).toEqual([0, 'ready', 'ready'])
      },
      { ...patience, interval: 1000 },
    )
    const judged = judgedThreads(agents)
    // Two mailboxes of 30 threads make 60 different ids, so no thread was left out.
    expect(new Set(judged).size).toBe(2 * threads)
    // Whatever was under way at a crash is asked again, and nothing else.
    expect(judged.length).toBeLessThanOrEqual(2 * threads + 15 * crashes)
  },
)
