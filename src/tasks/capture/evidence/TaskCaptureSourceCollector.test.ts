/*
 * Checks what becomes of a half-read calendar when the identity of its owner changes between two
 * turns. A fake calendar serves one event a page, more pages than one turn reads, so that the
 * first turn has to stop midway. The listed account is then swapped, and the same request is
 * repeated until nothing is pending. The execution holds its checkpoints and scopes in memory
 * across those turns, which is what lets the later ones go on from the first.
 */
import { expect, test } from 'vitest'
import { makeCalendarAccount, openCalendar } from '../../../../test/support/openCalendar.ts'
import type { RoutineExecutionContext } from '../../../routines/handlers/RoutineHandler.ts'
import { RetryAllowance } from '../../../runtime/stages/RetryAllowance.ts'
import type { AcquisitionScope } from '../../../shared/node/supervision/acquisitionScope.ts'
import { TaskCaptureSourceCollector } from './TaskCaptureSourceCollector.ts'

const hour = 3_600_000
/**
 * The first turn is expected to stop after this many pages; the calendar has one more.
 */
const pagesOfTurn = 20

/** A calendar as it is listed while its owner is this one; null while nobody knows him. */
const ownedBy = (owner: string | null) => ({
  ...makeCalendarAccount('google'),
  address: owner && `${owner}@harbor.example`,
  identityKey: `calendar-of-${owner}`,
  identityRevisionHash: owner?.repeat(64) ?? null,
})

/** The turns of one capture: each goes on from what those before have saved. */
function makeExecution(now: () => Date) {
  const saved = new Map<string, string>()
  const scopes = new Map<string, AcquisitionScope>()
  const admitted = async (key: string) => scopes.get(key)
  const execution = {
    now,
    deadlineAt: now().getTime() + hour,
    retries: new RetryAllowance(),
    sourceOperation: 'capture',
    sourceDiscoveryTargets: [],
    dependencies: { beforeRead: async () => null, beforeDiscovery: async () => null },
    commitGuard: { async assertCurrent() {} },
    acquisitionStages: {
      read: async (key: string) => saved.get(key) ?? null,
      write: async (key: string, value: string) => saved.set(key, value),
      remove: async (key: string) => saved.delete(key),
    },
    acquisitionScopes: {
      async capture(key: string, scope: AcquisitionScope) {
        // The first scope under a key wins. A later turn that lists a changed account still gets
        // the one admitted at the start.
        if (!scopes.has(key)) scopes.set(key, scope)
        return scopes.get(key)
      },
      resolveMail: admitted,
      resolveCalendar: admitted,
    },
  }
  // Only the members set above exist, hence the cast by way of unknown.
  return execution as unknown as RoutineExecutionContext
}

// Learning an unknown owner is no change of account, while a different owner, or one no longer
// known, blocks reading with its own code.
test.each([
  { name: 'becomes known', before: null, after: 'a', failures: [] },
  { name: 'stays the same', before: 'a', after: 'a', failures: [] },
  { name: 'is another one', before: 'a', after: 'b', failures: ['permission'] },
  { name: 'is unknown again', before: 'a', after: null, failures: ['unavailable'] },
])(
  'a calendar whose owner $name between two turns is read on, but for $failures',
  async (given) => {
    const { before, after, failures } = given
    // Pages run from 0 to 20, each naming the next one except page 20, which makes 21 events in
    // all.
    const { accounts, clock, router, runProfile } = await openCalendar(
      ({ next_page_token: page = 0 }) => ({
        events: [
          {
            id: `event-${page}`,
            summary: `Meeting ${page}`,
            start: clock.now().toISOString(),
            end: new Date(clock.now().getTime() + hour).toISOString(),
          },
        ],
        next_page_token: Number(page) < pagesOfTurn ? `${Number(page) + 1}` : null,
      }),
      [ownedBy(before)],
    )
    const collector = new TaskCaptureSourceCollector({
      mail: {
        access: async () => ({ accounts: [], state: 'ready' }),
        // A scan of mail would fail loudly, as no mailbox is listed.
        scan: () => Promise.reject(new Error('There is no mailbox')),
      },
      calendar: router,
      knownMail: async () => [],
      // The account is looked up at each call, so that the swap below is seen by the next
      // inspection.
      inspect: async ({ providerId }, accountId) => ({
        providerId,
        accountId,
        connectorId: 'google-calendar',
        resource: 'calendar',
        identityRevision: accounts[0]!.identityRevisionHash ?? null,
      }),
      timezone: () => 'UTC',
      clock,
    })
    const through = clock.now().toISOString()
    const request = {
      range: { from: new Date(Date.parse(through) - hour).toISOString(), through },
      profile: runProfile,
      signal: new AbortController().signal,
      execution: makeExecution(() => clock.now()),
    }
    const first = await collector.collect(request)
    expect(first).toMatchObject({ pending: true, failures: [] })
    expect(first.evidence).toHaveLength(pagesOfTurn)

    // Replacing the element in place changes what the router and the inspection find, while the
    // saved progress stays.
    accounts[0] = ownedBy(after)
    let last = await collector.collect(request)
    while (last.pending) last = await collector.collect(request)
    expect(last.failures.map(({ failure }) => failure.code)).toEqual(failures)
    // A blocked account gives no evidence, not even the 20 events saved before; otherwise those
    // and the last page make 21.
    expect(last.evidence).toHaveLength(failures.length ? 0 : pagesOfTurn + 1)
  },
)
