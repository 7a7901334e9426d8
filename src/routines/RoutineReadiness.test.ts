/*
 * Checks which routines may run, on schedule or for the first time, with different accounts
 * connected, and how often the provider is asked for accounts. Each case builds a readiness around
 * fixed accounts and a test clock, then asks for four routines at once, as the scheduler's needs
 * would have it.
 */
import { expect, test } from 'vitest'
import { listAccounts, makeAccount } from '../../test/support/connectedAccounts.ts'
import { TestClock } from '../../test/support/TestClock.ts'
import type { RoutineId } from '../shared/records/routines.ts'
import { defaultRunProfile } from '../shared/records/runProfiles.ts'
import { RoutineHandlerRegistry } from './handlers/RoutineHandlerRegistry.ts'
import { RoutineReadiness } from './RoutineReadiness.ts'

const routines: RoutineId[] = ['email-triage', 'calendar-refresh', 'daily-briefing', 'task-capture']
const mail = makeAccount('ada')
const calendar = makeAccount('ada', { connectorId: 'google-calendar' })
const [route] = mail.resources

// A case that names no `ready` or `first` expects none there, apart from task-capture, which is
// added unless `tasks` is false.
test.each([
  { name: 'mail', accounts: [mail], ready: ['email-triage'], first: ['email-triage'] },
  {
    name: 'a calendar',
    accounts: [calendar],
    ready: ['calendar-refresh', 'daily-briefing'],
    first: ['calendar-refresh'],
  },
  {
    name: 'mail of nobody known yet',
    accounts: [{ ...mail, identityState: 'unverified' as const }],
    ready: ['email-triage'],
  },
  { name: 'mail that is left out', accounts: [{ ...mail, included: false }] },
  {
    name: 'mail that may not be read',
    accounts: [{ ...mail, resources: [{ ...route!, readEnabled: false }] }],
  },
  { name: 'mail of the other AI', accounts: [{ ...mail, runtimeProviderId: 'openai' }] },
  { name: 'mail, before the set-up is done', accounts: [mail], setup: false, tasks: false },
])('routines wait for what they need: $name', async (given) => {
  const { accounts, ready = [], first = [], setup = true, tasks = true } = given
  const looks: string[] = []
  const clock = new TestClock()
  const readiness = new RoutineReadiness({
    clock,
    works: new RoutineHandlerRegistry(),
    setup: { allowsRoutines: () => setup, allowsFirstRuns: () => setup },
    defaultProfile: () => defaultRunProfile('anthropic'),
    listAccounts: async () => listAccounts(accounts),
    lookForAccounts: async (providerId) => looks.push(providerId),
  })
  const those = async (isReady: (id: RoutineId) => Promise<boolean>) => {
    const answers = await Promise.all(routines.map(isReady))
    return routines.filter((_, index) => answers[index])
  }
  const look = async () => [
    await those((id) => readiness.isReady(id, null)),
    await those((id) => readiness.isReadyForFirstRun(id, null)),
  ]
  // The order matters: answers follow the list of routines, in which task-capture comes last.
  expect(await look()).toEqual([[...ready, ...(tasks ? ['task-capture'] : [])], first])
  await look()
  // Several routines lack an account, yet the first to find out notes the time and the others,
  // asking at the same moment, hold back. Before the set-up is done, the answer is no before
  // accounts are even considered.
  expect(looks).toHaveLength(setup ? 1 : 0)
  await clock.advance(3_600_000)
  await look()
  readiness.forget('anthropic')
  await look()
  // One look at the start, one after the full hour, and one because `forget` drops the noted time
  // although the clock stands still: three.
  expect(looks).toHaveLength(setup ? 3 : 0)
})
