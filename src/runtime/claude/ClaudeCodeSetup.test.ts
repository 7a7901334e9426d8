/*
 * Takes Claude Code through signing in, signing out and switching accounts with a scripted
 * program, and checks the addresses accepted for sign-in. Each test starts signed out and opens
 * its own setup, whose links and clipboard texts end up in arrays. The program's recorded commands
 * show which steps were really taken.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { StandInAgents } from '../../../test/agents/StandInAgents.ts'
import { isProcessAlive } from '../../shared/node/storage/isProcessAlive.ts'
import { ClaudeCodeSetup } from './ClaudeCodeSetup.ts'
import { ClaudeProgram } from './ClaudeProgram.ts'
import { isProviderSignInUrl } from './signInWithClaude.ts'

let agents: StandInAgents
beforeAll(async () => {
  agents = await StandInAgents.start()
})
afterAll(() => agents.close())
beforeEach(() => agents.signOut('claude'))
afterEach(() => vi.useRealTimers())

function openSetup() {
  const opened: string[] = []
  const copied: string[] = []
  const setup = new ClaudeCodeSetup({
    program: new ClaudeProgram(() => agents.claude),
    openLink: async (url) => void opened.push(url),
    writeText: async (text) => void copied.push(text),
  })
  return { setup, opened, copied }
}

const commands = () => agents.starts('claude').map(({ arguments: given }) => given.join(' '))

test('the agent opens the browser, and the user may open or copy the page that it prints', async () => {
  const { setup, opened, copied } = openSetup()
  const signingIn = setup.authenticate()
  // While an action runs, any other gets the same promise. This call therefore signs nobody out,
  // but waits for the sign-in.
  expect(setup.signOut()).toBe(signingIn)
  await expect.poll(() => setup.authentication.state().phase).toBe('waiting')
  // The setup has opened no link by itself so far. That takes the explicit call below, with the id
  // of the present session.
  expect(opened).toEqual([])
  const { sessionId } = setup.authentication.state()
  await setup.authentication.open(sessionId!)
  await setup.authentication.copy(sessionId!)
  expect(opened).toEqual([expect.stringMatching(/^https:\/\/claude\.com\/.*&state=[\da-f-]{36}$/)])
  expect(copied).toEqual(opened)

  agents.signIn('claude')
  expect(await signingIn).toMatchObject({
    runtimeDisplayName: 'Claude Code',
    health: { status: 'healthy', version: '2.1.223 (Claude Code)' },
    canSignOut: true,
  })
  // Who is signed in only confirms the account.
  const before = commands().length
  expect((await setup.authenticate()).health.code).toBe('ready')
  // The fresh status already says signed in, so no login follows, and the closing inspection uses
  // the same answer.
  expect(commands().slice(before)).toEqual(['auth status --json'])
  expect((await setup.signOut()).health.code).toBe('unauthenticated')
})

test.each<{ name: string; order?: object; end?(setup: ClaudeCodeSetup): void }>([
  { name: 'is given up', end: (setup) => setup.authentication.cancel() },
  { name: 'is refused', end: () => agents.refuseSignIn('claude') },
  { name: 'ends without a word', order: { output: '', exit: 1 } },
  { name: 'talks without end', order: { output: 'x'.repeat(1000), endless: true } },
  { name: 'leads elsewhere', order: { output: 'https://claude.example/oauth/authorize \n' } },
])(
  'a sign-in that $name leaves no program behind and can be tried again',
  async ({ order, end }) => {
    const { setup } = openSetup()
    if (order) agents.order('auth login', order)
    // Cases without an end of their own are ended by a time limit, which is reached with fake
    // timers. The others end by an action and keep real time.
    if (!end) vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const signingIn = setup.authenticate()
    if (end) {
      await expect.poll(() => setup.authentication.state().phase).toBe('waiting')
      end(setup)
    } else {
      // The order is gone from the list once the program has taken it up. Only then is time moved,
      // so that the limit meets a running login.
      await vi.waitUntil(() => agents.world.read('orders').length === 0)
      await vi.advanceTimersByTimeAsync(30_000)
    }
    const { health } = await signingIn
    expect(health).toMatchObject({
      code: 'unauthenticated',
      message: 'Claude Code sign-in was not completed. Try again.',
    })
    // Earlier cases have left logins in the list too, so the last one is the program of this case.
    const { pid } = agents.starts('claude').findLast((start) => start.arguments[1] === 'login')!
    await expect.poll(() => isProcessAlive(pid)).toBe(false)
    expect(setup.authentication.state().phase).toBe('idle')
  },
)

test('another account comes in only after the first one has left', async () => {
  agents.signIn('claude')
  const { setup } = openSetup()
  // A failed logout must stop the switch before any login, which leaves the first account signed
  // in.
  agents.order('auth logout', { output: 'No network\n', exit: 1 })
  expect((await setup.switchAccount()).health.code).toBe('ready')
  // The last command is the status check that follows every attempt to sign out, so the logout is
  // the one before it.
  expect(commands().at(-2)).toBe('auth logout')

  const switching = setup.switchAccount()
  await expect.poll(() => setup.authentication.state().phase).toBe('waiting')
  agents.signIn('claude', 'eve@example.com')
  expect((await switching).health.code).toBe('ready')
})

/**
 * These parameters suffice for a valid page. Each refused address below departs from it in one
 * respect: length, an empty state, path, port, a user name, host or scheme.
 */
const parameters = 'response_type=code&client_id=a&state=b&code_challenge=c'
test.each([
  [`https://claude.ai/oauth/authorize?${parameters}`, true],
  [`https://claude.com/cai/oauth/authorize?code=true&${parameters}`, true],
  [`https://claude.ai/oauth/authorize?${parameters}&x=${'x'.repeat(8192)}`, false],
  [`https://claude.ai/oauth/authorize?${parameters.replace('state=b', 'state=')}`, false],
  [`https://claude.ai/logout?${parameters}`, false],
  [`https://claude.ai:8443/oauth/authorize?${parameters}`, false],
  [`https://eve@claude.ai/oauth/authorize?${parameters}`, false],
  [`https://claude.ai.example/oauth/authorize?${parameters}`, false],
  [`http://claude.ai/oauth/authorize?${parameters}`, false],
])('%s is a page to sign in on: %s', (address, expected) => {
  expect(isProviderSignInUrl(address)).toBe(expected)
})
