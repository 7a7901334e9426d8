/*
 * Follows one mail draft through a whole application window and compares the mailbox with what the
 * conversation tells the user. The draft is created and changed, then a change takes effect but
 * reports an error, then the application is killed during a change, and at last the agent looks
 * and saves again. All steps share one conversation and one draft, so their order matters. The
 * simulated mailbox outlives the killed application, which is opened again on the same home.
 */
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { defaultRunProfile } from '../src/shared/records/runProfiles.ts'
import type { Does } from './agents/model/Model.ts'
import { startAgents } from './agents/startAgents.ts'
import { findProcesses } from './support/findProcesses.ts'
import { makeHome } from './support/makeHome.ts'
import { openWindow, openWorkspaceWindow } from './support/openWindow.ts'
import { startKeyStore } from './support/startKeyStore.ts'
import { startSessionBus } from './support/startSessionBus.ts'

const soon = { interval: 100 }
const gmail = (operation: string) => `mcp__claude_ai_Gmail__${operation}`

test('a draft is in the mailbox once with its last text, or the user hears that nobody knows', async () => {
  const [bus, home] = [await startSessionBus(), await makeHome()]
  const agents = await startAgents({ claude: { hasRareTools: true } })
  await startKeyStore(bus)
  const options = { agents, bus }
  // Replaced when the application is opened again. The helpers below read the variable at each
  // call and so reach the new window.
  let { invoke } = await openWorkspaceWindow(home, options)
  const reading = { connectorId: 'gmail', enabled: true, readEnabled: true }
  await invoke('connectors.authority.update', { ...reading, writeEnabled: true })
  await invoke('connectors.catalog', { refresh: true })

  // Empty for the first prompt, which begins the conversation; later prompts continue it.
  let conversationId: string | undefined
  const ask = async (prompt: string, does: Does) => {
    agents.when(prompt, does)
    const runProfile = defaultRunProfile('anthropic')
    const started = await invoke('runtime.start', { prompt, runProfile, conversationId })
    conversationId = started.conversationId
  }
  /** What the user is told of the conversation, and what the mailbox holds. */
  const state = async () => {
    const { items } = await invoke('runtime.conversations.list', {})
    const { messages } = agents.world.read('mail')[0]!
    const drafts = messages.filter(({ folder }) => folder === 'drafts').map(({ text }) => text)
    return [items[0]!.status, items[0]!.attention, ...drafts]
  }
  // Compares the whole list, so a second draft in the mailbox would fail it as well as a wrong
  // text.
  const untilState = (...expected: unknown[]) =>
    vi.waitFor(async () => expect(await state()).toEqual(expected), soon)

  const to = 'ben@ortiz-architects.example'
  let draftId = ''
  await ask('Write to Ben', async (model) => {
    const draft = await model.use(gmail('create_draft'), { to, subject: 'Plan', body: 'One' })
    // The ID may lie in JSON that is itself a string in JSON, so backslashes before the quotes are
    // allowed: both "id":"d1" and \"id\":\"d1\" give d1.
    draftId = /"id\\*":\\*"([^"\\]+)/.exec(JSON.stringify(draft))![1]!
    // The last text equals the first, so the final change must arrive although its content was
    // there before.
    for (const body of ['Two', 'One']) await model.use(gmail('update_draft'), { draftId, body })
    return 'Saved.'
  })
  await untilState('completed', 'none', 'One')

  // The change is made and then reported as failed, so the mailbox holds the new text while the
  // attention must stay uncertain.
  agents.order('update_draft', { error: 'socket hang up', actsFirst: true })
  await ask('Say it better', async (model) => {
    for (const _ of ['first', 'second'])
      await model.use(gmail('update_draft'), { draftId, body: 'Three' }).catch(() => {})
    return 'Saved, I hope.'
  })
  await untilState('completed', 'uncertain', 'Three')

  // A delay of one minute leaves time to kill the application while the call is under way.
  agents.order('update_draft', { delay: 60_000 })
  let isSaving = false
  await ask('Shorten it', async (model) => {
    isSaving = true
    await model.use(gmail('update_draft'), { draftId, body: 'Four' })
    return 'Saved.'
  })
  await vi.waitFor(() => expect(isSaving).toBe(true), soon)
  // An empty list means that the update has taken its order and is waiting.
  await vi.waitFor(() => expect(agents.world.read('orders')).toEqual([]), soon)
  const page = { direction: 'latest' } as const
  const read = () => invoke('runtime.conversations.read', { conversationId: conversationId!, page })
  // Nobody promises that a call is noted before it is made; what is read is also stored.
  await vi.waitFor(async () => expect((await read()).events.at(-1)!.type).toBe('action'), soon)
  // KILL cannot be caught, so no process gets to write down an outcome.
  spawnSync('kill', ['-KILL', ...findProcesses(join(home, 'data')).map(String)])
  const next = await openWindow(home, options)
  await next.page.getByRole('link', { name: 'Memory' }).waitFor()
  invoke = next.invoke
  await read()
  await untilState('failed', 'uncertain', 'Three')

  // Looking at the drafts and saving again settles the doubt.
  await ask('Is it saved?', async (model) => {
    await model.use(gmail('list_drafts'))
    await model.use(gmail('update_draft'), { draftId, body: 'Four' })
    return 'Yes.'
  })
  await untilState('completed', 'none', 'Four')
})
