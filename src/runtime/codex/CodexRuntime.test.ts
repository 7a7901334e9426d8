/*
 * Drives a CodexRuntime against one host that is started once and closed after the last test,
 * while tests open runtimes of their own on it. A test steers the agent from the host's side, by
 * signing it in or out, delaying a command or changing its skills, and then checks what the
 * runtime returns. Since the host is shared, counts of started programs and opened links are
 * compared with a value read earlier in the same test. The tests of model entries and usage
 * windows call those functions directly and need no agent.
 */
import { rm } from 'node:fs/promises'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { CodexHost } from '../../../test/support/CodexHost.ts'
import { findProcesses } from '../../../test/support/findProcesses.ts'
import { skillCatalogSchema, usageReportSchema } from '../../shared/records/runtimeStatus.ts'
import { modelEntries, usageWindows } from './catalogs.ts'

let host: CodexHost
beforeAll(async () => {
  host = await CodexHost.start()
})
afterAll(() => host.close())
// Some tests sign the agent out, so the signed-in state is restored before each one. Those that
// need a signed-out user arrange it themselves.
beforeEach(() => host.agents.signIn('codex'))

/**
 * Counts by the first argument, so that the short starts with --version do not pass for servers.
 */
const startedServers = () =>
  host.agents.starts('codex').filter(({ arguments: [command] }) => command === 'app-server').length

test('the user signs in in the browser, and each sign-in counts as another account', async () => {
  const runtime = host.openRuntime()
  const scope = await runtime.inspectAccountScope()
  expect((await runtime.signOut()).health).toMatchObject({ code: 'unauthenticated' })
  expect(await runtime.inspectAccountScope()).toBeNull()

  const signingIn = runtime.authenticate()
  // The second call must give the very same promise: it joins the sign-in under way and opens no
  // second page.
  expect(runtime.authenticate()).toBe(signingIn)
  await expect
    .poll(() => runtime.authentication.state())
    .toMatchObject({ phase: 'waiting', canOpen: true })
  // The exact list proves that two calls opened one link. It can be this strict because no earlier
  // test has used the shared host.
  expect(host.opened).toEqual([
    expect.stringMatching(/^https:\/\/auth\.openai\.com\/oauth\/authorize\?/),
  ])
  host.agents.signIn('codex')
  expect(await signingIn).toMatchObject({ health: { code: 'ready' }, canSignOut: true })
  // The scope also covers the account generation, which a completed sign-in renews, so even the
  // same account gets a new scope.
  expect(await runtime.inspectAccountScope()).not.toBe(scope)
})

test.each([
  {
    name: 'given up',
    end: (runtime: Runtime) => runtime.authentication.cancel(),
    message: 'ChatGPT sign-in was not completed.',
  },
  {
    name: 'refused',
    end: () => host.agents.refuseSignIn('codex'),
    message: 'ChatGPT sign-in was not completed.',
  },
  {
    name: 'cut off',
    // connect() gives the live connection that the sign-in is waiting on, so disposing of it cuts
    // that sign-in off.
    end: async (runtime: Runtime) => void (await runtime.connect()).dispose(),
    message: 'ChatGPT disconnected during sign-in. Try again.',
  },
])(
  'a sign-in that is $name leaves the user signed out, and can be tried again',
  async ({ end, message }) => {
    // Undoes the sign-in from beforeEach. Otherwise authenticate() would return a ready state at
    // once and never reach the waiting phase.
    host.agents.signOut('codex')
    const runtime = host.openRuntime()
    const signingIn = runtime.authenticate()
    await expect.poll(() => runtime.authentication.state().phase).toBe('waiting')
    await end(runtime)
    expect((await signingIn).health).toMatchObject({ code: 'unauthenticated', message })
    expect(runtime.authentication.state().phase).toBe('idle')

    const again = runtime.authenticate()
    await expect.poll(() => runtime.authentication.state().phase).toBe('waiting')
    host.agents.signIn('codex')
    expect((await again).health.code).toBe('ready')
  },
)

test('a program that has told its version is not asked again when it reconnects', async () => {
  const asked = () =>
    host.agents.starts('codex').filter(({ arguments: [command] }) => command === '--version').length
  const runtime = host.openRuntime()
  const { version } = await runtime.inspectHealth()
  // Read after the first inspection, so that its own question for the version is already counted.
  const before = asked()
  runtime.dispose()
  expect(await runtime.inspectHealth()).toMatchObject({ code: 'ready', version })
  expect(asked()).toBe(before)
})

test('who is signed in already needs no browser', async () => {
  const opened = host.opened.length
  expect((await host.openRuntime().authenticate()).health.code).toBe('ready')
  expect(host.opened).toHaveLength(opened)
})

test('all that is asked at once shares one agent', async () => {
  const runtime = host.openRuntime()
  const before = startedServers()
  const [models, skills, usage, health] = await Promise.all([
    runtime.inspectModelCatalog(),
    runtime.inspectSkillCatalog(host.workspacePath),
    runtime.inspectUsage(),
    runtime.inspectHealth(),
  ])
  // Each of the four questions opens the connection by itself. A difference of 1 shows that they
  // met in the same start.
  expect(startedServers() - before).toBe(1)
  expect(models.models.map(({ id }) => id)).toEqual(['gpt-5.4', 'gpt-5.4-mini'])
  expect(skillCatalogSchema.parse(skills).status).toBe('ready')
  expect(usageReportSchema.parse(usage)).toMatchObject({
    subscriptionLabel: 'plus',
    status: 'ready',
  })
  expect(health).toMatchObject({ code: 'ready', version: '0.150.0' })
})

test('a skill that the user names is handed over with its file', async () => {
  const skill = { name: 'report', path: '/skills/report', description: 'Writes it', enabled: true }
  host.agents.world.change('codex', (codex) => {
    // Of two skills with one name the first is kept, and a disabled one is left out, so three
    // entries become one.
    codex.skills = [skill, { ...skill, path: '/other' }, { ...skill, name: 'off', enabled: false }]
  })
  const runtime = host.openRuntime()
  // This step is needed before the run: reading the catalog also stores the skills in which the
  // run finds the file for "/report".
  const { skills } = await runtime.inspectSkillCatalog(host.workspacePath)
  expect(skills.map(({ id }) => id)).toEqual(['report'])
  await runtime.start(host.request('/report for May'))
  const turn = host.agents.starts('codex').at(-1)?.received.at(-1)
  expect(turn).toMatchObject({
    params: {
      input: [
        { text: '/report for May' },
        { type: 'skill', name: 'report', path: '/skills/report' },
      ],
    },
  })
})

test('what began before the runtime was disposed starts no agent and ends as cancelled', async () => {
  const runtime = host.openRuntime()
  // The delay keeps the version check open, so that dispose() arrives while all three calls are
  // still waiting.
  host.agents.order('codex --version', { delay: 200 })
  const before = startedServers()
  const waiting = [
    runtime.start(host.request('Hello')),
    runtime.connect(),
    runtime.inspectModelCatalog(),
  ] as const
  runtime.dispose()
  await expect(waiting[0]).rejects.toMatchObject({ code: 'cancelled' })
  await expect(waiting[1]).rejects.toMatchObject({ code: 'cancelled' })
  // A catalog reports its failure as a record, so this promise resolves where the other two
  // reject.
  expect((await waiting[2]).status).toBe('unavailable')
  expect(startedServers()).toBe(before)

  // A disposed runtime can be used again: the next start opens a new connection.
  const run = await runtime.start(host.request('Hello'))
  const server = host.agents.starts('codex').at(-1)!
  runtime.dispose()
  const events = []
  // The loop ends only when the run closes its events, so a run left open would show as a test
  // that times out.
  for await (const event of run.events) events.push(event)
  expect(events.at(-1)).toMatchObject({ type: 'failed', code: 'cancelled' })
  await expect.poll(() => findProcesses(server.settings.CODEX_HOME!)).toEqual([])
})

test('without its program the runtime says what to install', async () => {
  // A host of its own, because removing the program from the shared one would break the other
  // tests.
  const other = await CodexHost.start()
  try {
    await rm(other.agents.codex)
    const missing = { status: 'unavailable', code: 'missing-executable' }
    expect(await other.runtime.inspectHealth()).toMatchObject(missing)
    await expect(other.runtime.start(other.request('Hello'))).rejects.toThrow('Install Codex')
  } finally {
    await other.close()
  }
})

test('one odd model costs only itself, and every text fits', () => {
  const model = { id: 'a', model: 'a', displayName: 'A', description: '', hidden: false }
  const effort = { reasoningEffort: 'high', description: 'x'.repeat(500) }
  // The empty description is replaced by the display name, and the effort's 500 characters are cut
  // to 240. An id of 201 characters or none at all drops the model, while a description of 400 is
  // merely cut to 300.
  const listed = [
    { ...model, supportedReasoningEfforts: [effort] },
    { ...model, id: 'x'.repeat(201) },
    { displayName: 'Without an id' },
    { ...model, id: 'b', description: 'y'.repeat(400) },
  ]
  expect(modelEntries(listed)).toMatchObject([
    { id: 'a', description: 'A', reasoningOptions: [{ id: 'high', description: 'x'.repeat(240) }] },
    { id: 'b', description: 'y'.repeat(300) },
  ])
})

// 300 minutes are 5 whole hours, 90 are not and stay minutes, and 10,080 are 7 × 24 × 60, a week.
// Limits other than "codex" are prefixed with their name, or with their id when the name is null.
test.each([
  ['codex', null, 300, '5-hour limit'],
  ['codex', 'CODEX', 90, '90-minute limit'],
  ['codex', null, 10_080, 'Weekly limit'],
  ['spark', null, null, 'spark · Usage limit'],
  ['spark', 'GPT Spark', 60, 'GPT Spark · 1-hour limit'],
])('the window of %s (%s, %s minutes) is called %s', (id, limitName, windowDurationMins, label) => {
  // 130 percent is more than a window can show, so a utilization of 100 is expected.
  const primary = { usedPercent: 130, windowDurationMins, resetsAt: null }
  expect(usageWindows({ [id]: { limitName, primary } })).toEqual([
    {
      id: `${id}-primary`,
      label,
      scope: 'account',
      utilization: 100,
      resetsAt: null,
      primary: id === 'codex',
    },
  ])
})

type Runtime = ReturnType<CodexHost['openRuntime']>
