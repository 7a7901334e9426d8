/*
 * Runs recoveryDecision through its branches with a fixed clock. Each row gives what differs from
 * a default episode and incident, and the expected decision. Together the rows pin the precedence:
 * effects, then access, then waiting, then a probe or another attempt.
 */
import { expect, test } from 'vitest'
import { makeEpisode, makeIncident } from '../../../test/support/supervisedWork.ts'
import { recoveryDecision } from './recoveryDecision.ts'

const now = new Date('2030-05-01T08:00:00.000Z')
const past = '2030-05-01T07:00:00.000Z'
const soon = '2030-05-01T08:01:00.000Z'
const later = '2030-05-01T09:00:00.000Z'
/**
 * Expected wherever a dependency must be checked before the work itself is tried.
 */
const probe = { action: 'probe', strategy: 'rediscover-capabilities' }

/**
 * All failures share one shape, so the strategies alone decide whether the last two count as
 * equal.
 */
const failed = (...strategies: string[]) => ({
  failures: strategies.map((strategy) => ({ at: past, shape: 'timeout', strategy })),
})

// In the rotation cases `resume` is not in the list, so its index -1 leads to entry 0,
// `split-batch`. `repair-output` is entry 3, and (3 + 1) % 4 leads back to 0.
test.each([
  [
    'settles effects first',
    { state: 'reconcile' },
    { state: 'open' },
    { action: 'reconcile-effects' },
  ],
  ['looks for access again', { state: 'authorization' }, {}, probe],
  [
    'asks the user once access was checked',
    { state: 'authorization' },
    { authorizationChecked: true },
    { action: 'request-user-action', reason: 'authorization' },
  ],
  ['waits for its time', { nextEligibleAt: soon }, null, { action: 'wait', until: soon }],
  [
    'does not wait for years because a clock was wrong',
    { nextEligibleAt: '2036-05-01T08:00:00.000Z' },
    { state: 'probing', probeLeaseUntil: '2036-05-01T08:00:00.000Z' },
    probe,
  ],
  [
    'waits for what its provider has asked for',
    { nextEligibleAt: soon },
    { retryNotBefore: later },
    { action: 'wait', until: later },
  ],
  ['probes what is broken', {}, { state: 'open' }, probe],
  [
    'waits for a probe under way',
    {},
    { state: 'probing', probeLeaseUntil: soon },
    { action: 'wait', until: soon },
  ],
  ['takes a dead probe for none', {}, { state: 'probing', probeLeaseUntil: past }, probe],
  ['tries again as before', failed('resume'), null, { action: 'resume' }],
  [
    'changes its way after two equal failures',
    failed('resume', 'resume'),
    null,
    { action: 'split-batch' },
  ],
  [
    'comes back to the first way',
    { strategy: 'repair-output', ...failed('resume', 'repair-output') },
    null,
    { action: 'split-batch' },
  ],
] as const)('a recovering work %s', (_, episode, incident, decision) => {
  // Null stands for a work without an incident. The episode below is already due unless its row
  // says otherwise, so only the rows about waiting have to set a time.
  const dependency = incident && makeIncident(incident)
  expect(
    recoveryDecision(makeEpisode({ nextEligibleAt: past, ...episode }), dependency, now),
  ).toEqual(decision)
})
