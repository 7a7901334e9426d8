/*
 * Runs SourcePreparation against an in-memory pair of peek and discover, one table row per state
 * of the mail account. Each row first asks needsDiscovery, then runs prepare, and last compares
 * the connector ids that discover was given with those expected.
 */
import { expect, test } from 'vitest'
import { listAccounts, makeAccount } from '../../../test/support/connectedAccounts.ts'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import { SourcePreparation } from './SourcePreparation.ts'

const profile = defaultRunProfile('anthropic')
/**
 * The occurrence carries the same profile that prepare gets below; with another account prepare
 * would refuse as cancelled before it peeks.
 */
const triage = makeOccurrence({ routineIds: ['email-triage'], requestedProfile: profile })
const known = makeAccount('ada')
const unknown = makeAccount('ada', { identityState: 'unverified', accountAddress: null })

test.each([
  { name: 'known', account: known, asked: [] },
  {
    name: 'known, though its calendar gives no answer',
    account: makeAccount('ada', { identityState: 'unverified' }),
    asked: [],
  },
  { name: 'found', account: unknown, found: known, asked: [['gmail']] },
  { name: 'still unknown', account: unknown, asked: [['gmail']], failure: 'is not available yet' },
  {
    name: 'switched off',
    account: makeAccount('ada', { connectorId: 'google-calendar' }),
    asked: [],
    failure: 'needs connection or Read access',
  },
])(
  'mail is read only once its account is known: $name',
  async ({ account, found, asked, failure }) => {
    const requests: string[][] = []
    const preparation = new SourcePreparation({
      peek: async () => listAccounts([account]),
      discover: async ({ connectorIds }) => {
        requests.push(connectorIds)
        // Without a found account discovery answers what was known before, which is how "still
        // unknown" reaches its failure.
        return listAccounts([found ?? account])
      },
    })
    // A switched-off connector also counts as needed, though nobody can be asked: asked is empty
    // there, and the failure alone makes this true.
    expect(await preparation.needsDiscovery(triage)).toBe(asked.length > 0 || failure !== undefined)
    const prepared = preparation.prepare({
      occurrence: triage,
      profile,
      commitGuard: { assertCurrent() {} },
      deadlineAt: Date.now() + 60_000,
      now: () => new Date(),
      signal: new AbortController().signal,
    })
    if (failure) await expect(prepared).rejects.toThrow(failure)
    else await prepared
    expect(requests).toEqual(asked)
  },
)
