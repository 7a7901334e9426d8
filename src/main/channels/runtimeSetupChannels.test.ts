/*
 * Runs the setup of the AI programs, account changes, the switch to another AI and the catalogs
 * through a started shell, with test agents in place of the real programs. `startWithWorkspace`
 * opens a workspace and adds `run`, which starts work directly at the registry, so a test can see
 * whether an account or workspace is still allowed to work. The agents are shared by all tests and
 * are therefore signed in afresh before each one.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { StandInAgents } from '../../../test/agents/StandInAgents.ts'
import { readAll } from '../../../test/support/CodexHost.ts'
import { makeConversation } from '../../../test/support/conversations.ts'
import { findProcesses } from '../../../test/support/findProcesses.ts'
import { identity, makeHome } from '../../../test/support/makeHome.ts'
import { startWorkspaceShell } from '../../../test/support/startWorkspaceShell.ts'
import { defaultRunProfile, type RunProfile } from '../../shared/records/runProfiles.ts'

let agents: StandInAgents
beforeAll(async () => {
  // For the process that runs Claude.
  execFileSync(process.execPath, ['scripts/build.js'])
  agents = await StandInAgents.start()
  // Meant for prompts such as 'Think forever' below: after a first piece of text the answer never
  // ends, so the run lasts until something stops it.
  agents.when('forever', async (model) => {
    await model.say('I think')
    await new Promise(() => {})
  })
})
afterAll(() => agents.close())
// Undoes what the test before left behind, be it a sign-out or another account.
beforeEach(() => {
  agents.signIn('claude')
  agents.signIn('codex')
})

const openai = { providerId: 'openai', modelId: null, reasoningOptionId: null } as const

async function startWithWorkspace(profile: RunProfile = openai) {
  const home = await makeHome()
  const started = await startWorkspaceShell(home, agents)
  const path = join(home, 'Work')
  const { workspaceId } = await started.request('workspace.create', {
    path,
    personalization: identity,
  })
  const { registry } = started.services.runtime
  // Requested and effective profile are the same, so no fallback comes into play. The workspace id
  // stays that of the first workspace, even after another one has opened.
  const run = (prompt: string) =>
    registry.start({
      runId: crypto.randomUUID(),
      workspaceId,
      workspacePath: path,
      prompt,
      runConfiguration: { requested: profile, effective: profile, fallbackReason: null },
    })
  return { ...started, home, workspaceId, run }
}

type Started = Awaited<ReturnType<typeof startWithWorkspace>>
const somebodyElse = 'somebody.else@northwind.example'

// `accountCheck` names the call by which each program is asked for its account, so that a test can
// slow down just that one.
describe.each([
  { name: 'Claude', providerId: 'anthropic', agent: 'claude', accountCheck: 'auth status' },
  { name: 'ChatGPT', providerId: 'openai', agent: 'codex', accountCheck: 'account/read' },
] as const)('with $name', ({ providerId, agent, accountCheck }) => {
  const provider = { providerId }
  const profile = defaultRunProfile(providerId)

  test('the user finds the program, signs in and out, before there is a workspace', async () => {
    agents.signOut(agent)
    const home = await makeHome()
    // Started without the agents, unlike in the other tests, so no program is found at first.
    const { request, user } = await startWorkspaceShell(home)
    const health = async () => (await request('runtime.setup.inspect', provider)).health.code
    expect(await health()).toBe('missing-executable')

    user.chosenPath = join(home, 'settings.json')
    const wrong = await request('runtime.chooseExecutable', provider)
    expect(wrong.health.status).toBe('unavailable')
    // The wrong choice has left no trace: the state is the same as before it.
    expect(await health()).toBe('missing-executable')
    user.chosenPath = agents[agent]
    expect(await request('runtime.chooseExecutable', provider)).toMatchObject({
      path: agents[agent],
      health: { code: 'unauthenticated' },
    })

    // Not awaited yet, because it ends only with the sign-in; until then the progress is asked for
    // beside it.
    const signingIn = request('runtime.setup.authenticate', provider)
    const progress = () =>
      request('runtime.setup.authentication', { ...provider, action: 'inspect' })
    await expect.poll(progress).toMatchObject({ phase: 'waiting', canOpen: true })
    await expect(request('runtime.setup.signOut', provider)).rejects.toThrow(
      'An AI account change is already in progress.',
    )
    // The id exists while the sign-in waits, and the copy request has to name it.
    const { sessionId } = await progress()
    const copy = { ...provider, action: 'copy' as const, sessionId: sessionId! }
    await request('runtime.setup.authentication', copy)
    expect(user.copiedTexts).toEqual([expect.stringMatching(/^https:/)])
    // Takes the place of what the user would do in the browser, and lets the waiting request
    // finish.
    agents.signIn(agent)
    expect(await signingIn).toMatchObject({ health: { code: 'ready' } })
    expect(await health()).toBe('ready')

    await request('runtime.setup.signOut', provider)
    expect(await health()).toBe('unauthenticated')
  })

  test('an account that was chosen elsewhere gets no work until the user agrees', async () => {
    const { request, run } = await startWithWorkspace(profile)
    // Work goes through with the first account, so that the next one counts as a change.
    await readAll(await run('Hello'))
    agents.signIn(agent, somebodyElse)
    await expect(run('Hello')).rejects.toThrow(/provider account changed/)
    // The program itself is signed in, but to an account nobody agreed to here, so it counts as
    // unauthenticated and can't be signed out either.
    expect(await request('runtime.setup.inspect', provider)).toMatchObject({
      health: { code: 'unauthenticated' },
      canSignOut: false,
    })

    // Without a browser, for that account is signed in already.
    await request('runtime.setup.authenticate', provider)
    expect((await request('runtime.setup.inspect', provider)).health.code).toBe('ready')
    expect((await readAll(await run('Hello'))).at(-1)?.type).toBe('completed')
  })

  test.each([
    {
      name: 'another workspace opens',
      end: ({ request, home }: Started) =>
        request('workspace.create', {
          path: join(home, crypto.randomUUID()),
          personalization: identity,
        }),
    },
    {
      name: 'the program changes',
      async end({ request, shell }: Started) {
        // Taking the choices away is the change that must end the work. The paths are then put
        // back past the settings, because the test signs in again and calls `end` a second time.
        const chosen = { claudeExecutablePath: null, runtimeExecutablePaths: { openai: null } }
        await request('settings.update', chosen)
        // As if it were found without being chosen: there is none on this computer.
        const { claude: claudeExecutablePath, codex: openai } = agents
        Object.assign(shell.aiDefaults, {
          claudeExecutablePath,
          runtimeExecutablePaths: { openai },
        })
      },
    },
  ])('all that waits ends when $name, and no program is left', async ({ end }) => {
    const started = await startWithWorkspace(profile)
    const { request, run, home } = started
    const programs = () => {
      // Processes with these titles aren't the ones expected to end, and would keep the list from
      // becoming empty.
      const others = ['Tavrin Routines', 'Tavrin Memory Health'].flatMap((title) =>
        findProcesses(home, title),
      )
      return findProcesses(home).filter((id) => !others.includes(id))
    }
    // The run has begun when `run` resolves, but reading its events ends only with the run, so
    // that part isn't awaited.
    const thinking = readAll(await run('Think forever'))
    // Less than the programs may take, for it may also be the check before the sign-in that waits.
    agents.order(accountCheck, { delay: 6000 })
    // The expectation is attached before the end comes, so the rejection is never without a
    // handler. The delayed account check is meant to keep this run waiting until then.
    const lost = expect(run('Hello')).rejects.toMatchObject({ code: 'cancelled' })
    const catalog = request('runtime.skillCatalog', { profile })
    await end(started)
    expect((await thinking).at(-1)).toMatchObject({ type: 'failed', code: 'cancelled' })
    // The catalog may say what it likes, but it has to answer: a rejection would fail the test
    // here.
    await Promise.all([lost, catalog])
    // Polled, since a process may take a moment to exit.
    await expect.poll(programs).toEqual([])

    // The second round ends a sign-in that still waits for the user, where nothing runs yet.
    agents.signOut(agent)
    const signingIn = request('runtime.setup.authenticate', provider)
    const progress = () =>
      request('runtime.setup.authentication', { ...provider, action: 'inspect' })
    await expect.poll(progress).toMatchObject({ phase: 'waiting' })
    await end(started)
    // Unlike the run above, the sign-in doesn't reject but answers with a state.
    expect((await signingIn).health.status).toBe('unavailable')
    await expect.poll(programs).toEqual([])
  })
})

test('work for a workspace that has closed never begins', async () => {
  const { request, run, home } = await startWithWorkspace()
  await request('workspace.create', { path: join(home, 'Other'), personalization: identity })
  // `run` still names the first workspace, which closed when the other one was created.
  await expect(run('Hello')).rejects.toThrow('This workspace has closed.')
})

test.each([
  'beginRuntimeAccountChange',
  'recordRuntimeAccountChangeProof',
  'completeRuntimeAccountChange',
] as const)('an unproved account gets no work after a crash at %s', async (step) => {
  const first = await startWithWorkspace()
  await readAll(await first.run('Hello'))
  const { settings } = first.services
  // Wraps one step of the account change: the real write is done, then the call never returns. The
  // change thus stops with exactly this step stored, as if the application had died there.
  const reached = new Promise((resolve) => {
    // Bound, because the method is called apart from its object once it has been replaced.
    const write = settings[step].bind(settings) as (...given: unknown[]) => Promise<void>
    settings[step] = async (...given: unknown[]) => {
      await write(...given)
      resolve(null)
      return new Promise(() => {})
    }
  })
  agents.signIn('codex', somebodyElse)
  // This request never settles, so the test waits for `reached` instead.
  void first.request('runtime.setup.authenticate', openai)
  await reached

  // A second shell on the same home finds what the first one had stored.
  const { request, services, shell } = await startWorkspaceShell(first.home, agents)
  await shell.startupOpening
  // After the first step alone the proof is missing, so binding is refused. After either of the
  // later two it is stored, and the new account works without another sign-in.
  const isProved = step !== 'beginRuntimeAccountChange'
  const binding = services.runtime.registry.bindProfile(openai)
  if (isProved) await binding
  else await expect(binding).rejects.toThrow('The previous AI account change needs verification.')
  const health = async () => (await request('runtime.setup.inspect', openai)).health.code
  expect(await health()).toBe(isProved ? 'ready' : 'unauthenticated')
  await request('runtime.setup.authenticate', openai)
  expect(await health()).toBe('ready')
})

test('no account changes beside work that uses it', async () => {
  const { request, services, run } = await startWithWorkspace()
  const { capacity } = services.runtime
  // Interactive work holds on to its capacity, so the sign-out is refused until the lease is
  // released.
  const lease = await capacity.acquireRunCapacity('interactive', openai)
  await expect(request('runtime.setup.signOut', openai)).rejects.toThrow(
    'Stop active AI work before signing out.',
  )
  lease?.release()
  // Analysis of the library gives way instead: it releases its lease when asked, and the sign-out
  // goes through. `onWanted` reads `library`, so it mustn't be called before the lease has been
  // assigned.
  const library = await capacity.acquireRunCapacity('library-analysis', openai, {
    onWanted: () => library?.release(),
  })
  await request('runtime.setup.signOut', openai)
  await expect(run('Hello')).rejects.toThrow('needs sign-in')
})

test('all work of a workspace moves to another AI, or says what it lacks', async () => {
  const { request, services, workspaceId, shell, events } = await startWithWorkspace()
  const { store } = services.conversations
  await store.createRecord(makeConversation(1, { workspaceId }))
  expect(await request('settings.aiDefaults.get', {})).toMatchObject({
    defaultProfile: { providerId: 'anthropic' },
    routines: [],
  })

  // Both refusals come before anything is switched: first for an unknown model, then for a
  // provider that is signed out.
  const gone = { workspaceId, profile: { ...openai, modelId: 'gone' } }
  await expect(request('settings.aiProvider.switch', gone)).rejects.toThrow(
    'The selected model or thinking effort is unavailable.',
  )
  agents.signOut('codex')
  const all = { workspaceId, profile: { ...openai, modelId: 'gpt-5.4' } }
  await expect(request('settings.aiProvider.switch', all)).rejects.toThrow(
    'Connect the selected AI provider before switching all work.',
  )
  agents.signIn('codex')
  await request('runtime.setup.authenticate', openai)
  expect(await request('settings.aiProvider.switch', all)).toMatchObject({
    updatedConversationCount: 1,
    failedConversationCount: 0,
    state: { defaultProfile: all.profile },
  })
  // The one conversation has already moved, so there is nothing left to count.
  expect(await request('settings.aiProvider.preview', all)).toEqual({ conversationCount: 0 })
  expect(shell.aiDefaults).toMatchObject({
    providerId: 'openai',
    conversationProfile: all.profile,
  })
  expect(await request('settings.get', {})).toMatchObject({ selectedRuntimeProviderId: 'openai' })
  expect(events.map(({ channel }) => channel)).toContain('settings.aiProvider.changed')
  await expect(
    request('settings.aiProvider.preview', { ...all, workspaceId: 'other' }),
  ).rejects.toThrow('Return to the selected workspace before switching AI.')
})

test('catalogs and usage need a workspace', async () => {
  const profile = openai
  const { request } = await startWorkspaceShell(await makeHome(), agents)
  await expect(request('runtime.usage', { profile })).rejects.toThrow('Open a workspace first')
  // A second shell, this time with a workspace, so that the same kinds of request can be answered.
  const opened = await startWithWorkspace()
  expect((await opened.request('runtime.modelCatalog', { profile })).models).toHaveLength(2)
  expect((await opened.request('runtime.skillCatalog', { profile })).status).toBe('ready')
  expect((await opened.request('runtime.usage', { profile })).subscriptionLabel).toBe('plus')
})
