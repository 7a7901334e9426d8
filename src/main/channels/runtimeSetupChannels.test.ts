import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { StandInAgents } from '../../../test/agents/StandInAgents.ts'
import { readAll } from '../../../test/support/CodexHost.ts'
import { makeConversation } from '../../../test/support/conversations.ts'
import { findProcesses } from '../../../test/support/findProcesses.ts'
import {
  identity,
  makeHome,
  startWorkspaceShell,
} from '../../../test/support/startWorkspaceShell.ts'

let agents: StandInAgents
beforeAll(async () => {
  agents = await StandInAgents.start()
  agents.when('forever', async (model) => {
    await model.say('I think')
    await new Promise(() => {})
  })
})
afterAll(() => agents.close())
beforeEach(() => agents.signIn('codex'))

const providerId = 'openai'
const provider = { providerId }
const profile = { providerId, modelId: null, reasoningOptionId: null } as const

async function startWithWorkspace(home?: string) {
  const folder = home ?? (await makeHome())
  const started = await startWorkspaceShell(folder, agents)
  const path = join(folder, 'Work')
  const { workspaceId } = await started.request('workspace.create', {
    path,
    personalization: identity,
  })
  const { registry } = started.services.runtime
  const run = (prompt: string) =>
    registry.start({
      runId: crypto.randomUUID(),
      workspaceId,
      workspacePath: path,
      prompt,
      runConfiguration: { requested: profile, effective: profile, fallbackReason: null },
    })
  return { ...started, home: folder, workspaceId, run }
}

test('before there is a workspace, the user finds the program, signs in and out', async () => {
  agents.signOut('codex')
  const home = await makeHome()
  const { request, user } = await startWorkspaceShell(home)
  const inspect = () => request('runtime.setup.inspect', provider)
  expect((await inspect()).health.code).toBe('missing-executable')

  user.chosenPath = join(home, 'settings.json')
  const wrong = await request('runtime.chooseExecutable', provider)
  expect(wrong.health.status).toBe('unavailable')
  expect((await inspect()).health.code).toBe('missing-executable')
  user.chosenPath = agents.codex
  expect(await request('runtime.chooseExecutable', provider)).toMatchObject({
    path: agents.codex,
    health: { code: 'unauthenticated' },
  })

  const signingIn = request('runtime.setup.authenticate', provider)
  const progress = () => request('runtime.setup.authentication', { ...provider, action: 'inspect' })
  await expect.poll(progress).toMatchObject({ phase: 'waiting', canOpen: true })
  await expect(request('runtime.setup.signOut', provider)).rejects.toThrow(
    'An AI account change is already in progress.',
  )
  const { sessionId } = await progress()
  await request('runtime.setup.authentication', {
    ...provider,
    action: 'copy',
    sessionId: sessionId!,
  })
  expect(user.copiedTexts).toEqual(user.openedLinks)
  agents.signIn('codex')
  expect(await signingIn).toMatchObject({ health: { code: 'ready' } })
  expect(await inspect()).toMatchObject({ health: { code: 'ready' }, canSignOut: true })

  await request('runtime.setup.signOut', provider)
  expect((await inspect()).health.code).toBe('unauthenticated')
})

describe('an account that the user has not chosen in Tavrin', () => {
  test('gets no work, and one click makes it the chosen one', async () => {
    const { request, run, user } = await startWithWorkspace()
    await readAll(await run('Hello'))
    agents.signIn('codex', 'somebody.else@northwind.example')
    await expect(run('Hello')).rejects.toThrow('The provider account changed.')
    expect(await request('runtime.setup.inspect', provider)).toMatchObject({
      health: { code: 'unauthenticated' },
      canSignOut: false,
    })

    await request('runtime.setup.authenticate', provider)
    expect(user.openedLinks).toEqual([])
    expect((await request('runtime.setup.inspect', provider)).health.code).toBe('ready')
    expect((await readAll(await run('Hello'))).at(-1)?.type).toBe('completed')
  })

  test.each([
    'beginRuntimeAccountChange',
    'recordRuntimeAccountChangeProof',
    'completeRuntimeAccountChange',
  ] as const)('gets no work after a crash at %s', async (step) => {
    const first = await startWithWorkspace()
    await readAll(await first.run('Hello'))
    const { settings } = first.services
    const reached = new Promise((resolve) => {
      const write = settings[step].bind(settings)
      settings[step] = async (...given: Parameters<typeof write>) => {
        await (write as (...given: unknown[]) => Promise<void>)(...given)
        resolve(null)
        return new Promise(() => {})
      }
    })
    agents.signIn('codex', 'somebody.else@northwind.example')
    void first.request('runtime.setup.authenticate', provider)
    await reached

    const { request, services, shell } = await startWorkspaceShell(first.home, agents)
    await shell.startupOpening
    const isProved = step !== 'beginRuntimeAccountChange'
    const binding = services.runtime.registry.bindProfile(profile)
    if (isProved) await binding
    else await expect(binding).rejects.toThrow('The previous AI account change needs verification.')
    const inspect = async () => (await request('runtime.setup.inspect', provider)).health.code
    expect(await inspect()).toBe(isProved ? 'ready' : 'unauthenticated')
    await request('runtime.setup.authenticate', provider)
    expect(await inspect()).toBe('ready')
  })
})

test('no account changes beside work that uses it', async () => {
  const { request, services, run } = await startWithWorkspace()
  const { capacity } = services.runtime
  const lease = await capacity.acquireRunCapacity('interactive', profile)
  await expect(request('runtime.setup.signOut', provider)).rejects.toThrow(
    'Stop active AI work before signing out.',
  )
  lease?.release()
  const library = await capacity.acquireRunCapacity('library-analysis', profile, {
    onWanted: () => library?.release(),
  })
  await request('runtime.setup.signOut', provider)
  await expect(run('Hello')).rejects.toThrow('needs sign-in')
})

test('all that waits ends with its workspace, and no program is left', async () => {
  const { request, run, home } = await startWithWorkspace()
  const thinking = readAll(await run('Think forever'))
  agents.order('account/read', { delay: 300 })
  const starting = run('Hello')
  const lost = expect(starting).rejects.toMatchObject({ code: 'cancelled' })
  const server = agents.starts('codex').at(-1)!
  await request('workspace.create', { path: join(home, 'Other'), personalization: identity })
  expect((await thinking).at(-1)).toMatchObject({ type: 'failed', code: 'cancelled' })
  await lost
  await expect.poll(() => findProcesses(server.settings.CODEX_HOME!)).toEqual([])

  // Whoever still works for the workspace before is told so.
  await expect(run('Hello')).rejects.toThrow('This workspace has closed.')
})

test('all work of a workspace moves to another AI, or says what it lacks', async () => {
  const { request, services, workspaceId, shell, events } = await startWithWorkspace()
  const { store } = services.conversations
  await store.createRecord(makeConversation(1, { workspaceId }))
  expect(await request('settings.aiDefaults.get', {})).toMatchObject({
    defaultProfile: { providerId: 'anthropic' },
    routines: [],
  })

  const gone = { workspaceId, profile: { ...profile, modelId: 'gone' } }
  await expect(request('settings.aiProvider.switch', gone)).rejects.toThrow(
    'The selected model or thinking effort is unavailable.',
  )
  agents.signOut('codex')
  const all = { workspaceId, profile: { ...profile, modelId: 'gpt-5.4' } }
  await expect(request('settings.aiProvider.switch', all)).rejects.toThrow(
    'Connect the selected AI provider before switching all work.',
  )
  agents.signIn('codex')
  await request('runtime.setup.authenticate', provider)
  expect(await request('settings.aiProvider.switch', all)).toMatchObject({
    updatedConversationCount: 1,
    failedConversationCount: 0,
    state: { defaultProfile: all.profile },
  })
  expect(await request('settings.aiProvider.preview', all)).toEqual({ conversationCount: 0 })
  expect(shell.aiDefaults).toMatchObject({ providerId, conversationProfile: all.profile })
  expect(await request('settings.get', {})).toMatchObject({ selectedRuntimeProviderId: providerId })
  expect(events.map(({ channel }) => channel)).toContain('settings.aiProvider.changed')
  await expect(
    request('settings.aiProvider.preview', { ...all, workspaceId: 'other' }),
  ).rejects.toThrow('Return to the selected workspace before switching AI.')
})

test('catalogs and usage need a workspace, though not an open one', async () => {
  const home = await makeHome()
  const first = await startWorkspaceShell(home, agents)
  await expect(first.request('runtime.usage', { profile })).rejects.toThrow(
    'Open a workspace first',
  )
  await first.quit()
  const { request } = await startWithWorkspace(home)
  expect((await request('runtime.modelCatalog', { profile })).models).toHaveLength(2)
  expect((await request('runtime.skillCatalog', { profile })).status).toBe('ready')
  expect((await request('runtime.usage', { profile })).subscriptionLabel).toBe('plus')
})
