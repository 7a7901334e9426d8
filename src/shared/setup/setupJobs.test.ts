/*
 * Checks the rules of the set-up that need no storage: which jobs are planned for which resources,
 * where the windows of history begin, and which priorities count as a result. The first two share
 * one anchor and time zone, chosen so that the clocks change within the 30 days before.
 */
import { expect, test } from 'vitest'
import type { Priority } from '../records/workingPicture.ts'
import { planSetupJobs } from './planSetupJobs.ts'
import { setupHistoryWindows } from './setupHistoryWindows.ts'
import { usablePriorities } from './usablePriorities.ts'

const anchor = '2026-04-10T06:00:00.000Z'
const timeZone = 'Europe/Berlin'

test.each([
  {
    name: 'everything',
    days: 90,
    resources: { mail: true, calendar: true, context: true },
    kinds: [
      'calendar-current',
      'briefing-current',
      'working-picture',
      'email-recent',
      'commitments-recent',
      'calendar-history-30',
      'email-history-30',
      'commitments-history-30',
      'calendar-history-60',
      'email-history-60',
      'commitments-history-60',
      'calendar-history-90',
      'email-history-90',
      'commitments-history-90',
    ],
  },
  {
    name: 'mail without history',
    days: 0,
    resources: { mail: true, calendar: false, context: false },
    kinds: ['working-picture'],
  },
  {
    name: 'documents alone',
    days: 30,
    resources: { mail: false, calendar: false, context: true },
    kinds: ['working-picture', 'commitments-recent'],
  },
] as const)('the plan for $name', ({ days, resources, kinds }) => {
  const plan = planSetupJobs({
    anchor,
    timeZone,
    days,
    resources: { ...resources, accountCount: 1 },
  })
  expect(plan.map(({ kind }) => kind)).toEqual(kinds)
  // The numbers must rise along the list but may have gaps: documents alone give 2 and 4.
  expect(plan.map(({ sequence }) => sequence)).toEqual(
    plan.map(({ sequence }) => sequence).toSorted((a, b) => a - b),
  )
})

test('history counts in days of the calendar, also over a change of the clocks', () => {
  // The anchor is 08:00 in Berlin in summer time. Thirty calendar days earlier 08:00 was still
  // winter time, thus 07:00 UTC; 30 times 24 hours would give 06:00.
  expect(setupHistoryWindows(anchor, timeZone, 30)).toEqual([
    {
      offset: 30,
      key: '30',
      historyRange: { from: '2026-03-11T07:00:00.000Z', through: anchor },
      calendarRange: { from: '2026-03-11', to: '2026-04-10' },
    },
  ])
})

test('usable are findings with their proof, what the user made of them, and a list full of their own', () => {
  const finding: Priority = {
    id: 'a',
    title: 'Answer the board',
    reason: 'They decide on Friday.',
    nextAction: 'Send the figures.',
    evidenceIds: ['mail'],
    grounding: [{ evidenceId: 'mail', quote: 'Please send us the figures by Friday.' }],
    origin: 'inferred',
    pinned: false,
  }
  // It keeps the quote of `finding`, and for a priority of the user any grounding is enough, even
  // though `note` is not among the evidence.
  const edited: Priority = { ...finding, id: 'b', evidenceIds: ['note'], origin: 'user' }
  const { grounding: _, ...stated } = { ...edited, id: 'c' }
  const evidence = [
    { id: 'mail', sourceId: 'box', kind: 'email' as const, title: 'Figures', revision: '1' },
  ]
  const usable = (...priorities: Priority[]) =>
    usablePriorities({ priorities, evidence }).map(({ id }) => id)

  expect(usable(finding, edited, stated)).toEqual(['a', 'b'])
  expect(usable(stated, stated)).toEqual([])
  // Only three of the user's own fill the list, so here they count without grounding, while two
  // above do not.
  expect(usable(stated, stated, stated)).toEqual(['c', 'c', 'c'])
  expect(usable({ ...finding, title: 'Review your Email' })).toEqual([])
  // Title, next action and quote still hold, so it is `claimsNoReplyWithoutEvidence` that must
  // turn this one down.
  expect(usable({ ...finding, reason: 'It is still outstanding.' })).toEqual([])
})
