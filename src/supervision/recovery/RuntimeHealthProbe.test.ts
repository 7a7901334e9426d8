/*
 * Runs `RuntimeHealthProbe.probe` against a fake runtime, a scripted catalog and a counted
 * `isCurrent`, one table row at a time. A row's `accounts` are handed out in order, one for each
 * catalog call, so their number is also the number of calls that the row expects. The assertions
 * cover both the answer and how far the probe got before it gave one.
 */
import { expect, test } from 'vitest'
import { listAccounts, makeAccount } from '../../../test/support/connectedAccounts.ts'
import { makeWork } from '../../../test/support/supervisedWork.ts'
import type { ExternalAccount } from '../../shared/records/externalAccounts.ts'
import { RuntimeHealthProbe } from './RuntimeHealthProbe.ts'

const ada = makeAccount('ada')
const withheld = makeAccount('ada', { included: false })
/**
 * Shares its account name with `ada` and differs in the identity hash, so a look at the catalog
 * that returns it after `ada` has to count as a changed account.
 */
const another = makeAccount('ada', { identityRevisionHash: 'b'.repeat(64) })
/** One of its connectors has not told whose it is. */
const partlyKnown = makeAccount('ada', { identityState: 'unverified' })
const unknown = makeAccount('ada', { identityState: 'unverified', accountAddress: null })
const work = makeWork({
  routineId: 'email-triage',
  accountKey: 'ada',
  state: 'waiting',
  checkpoint: { recoveryTarget: 'ada' },
})

interface Case {
  name: string
  /** As the mailbox looks each time that it is asked for. */
  accounts: ExternalAccount[]
  status?: 'healthy' | 'degraded'
  /** How often somebody still wants to know. */
  questions?: number
  isUsable: boolean
}

test.each<Case>([
  { name: 'a mailbox that answers', accounts: [ada, ada, ada], isUsable: true },
  {
    name: 'an account of which one connector tells nothing',
    accounts: [partlyKnown, partlyKnown, partlyKnown],
    isUsable: true,
  },
  { name: 'an account that nobody knows', accounts: [unknown, unknown], isUsable: false },
  { name: 'a mailbox that was left out', accounts: [withheld], isUsable: false },
  { name: "somebody else's mailbox", accounts: [ada, another], isUsable: false },
  { name: 'a mailbox left out meanwhile', accounts: [ada, ada, withheld], isUsable: false },
  { name: 'an unhealthy AI', accounts: [], status: 'degraded', isUsable: false },
  {
    name: 'a work that is settled meanwhile',
    accounts: [ada],
    questions: 2,
    isUsable: false,
  },
])('recovery may go on with $name: $isUsable', async ({ accounts, isUsable, ...given }) => {
  const { status = 'healthy', questions = Number.POSITIVE_INFINITY } = given
  const answers = [...accounts]
  const refreshes: boolean[] = []
  let asked = 0
  const probe = new RuntimeHealthProbe({
    runtime: {
      // The scope is the same at each call, so the probe's comparison of the account before and
      // after decides none of the rows.
      bindProfile: async (profile) => ({
        ...profile,
        connectionId: 'c',
        accountScope: 'signed-in',
      }),
      connection: () => ({ runtime: { inspectHealth: async () => ({ status }) } }),
    },
    // With `questions: 2`, the question before binding and the one after the health check get
    // true; the third, after the first catalog answer, gets false and ends the probe.
    isCurrent: async () => ++asked <= questions,
    catalog: async (_, refresh) => {
      refreshes.push(refresh)
      return listAccounts([answers.shift()!])
    },
  })
  expect(await probe.probe(work, new AbortController().signal)).toBe(isUsable)
  // Two accounts expect `[false, true]`: a known look, then a refreshed one. The unhealthy AI has
  // no accounts and expects `[]`, so the catalog must not be asked at all.
  expect(refreshes).toEqual([false, true, false].slice(0, accounts.length))
})
