/*
 * Pins down which heading each conversation gets and in what order the headings come. The clock
 * and the time zone are fixed, so the results don't depend on the machine that runs the tests.
 */
import { expect, test } from 'vitest'
import type { ConversationSummary } from '../../../../shared/records/conversations.ts'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import { groupConversations } from './groupConversations.ts'

const conversation = (updatedAt: string, pinnedAt: string | null = null) =>
  ({ updatedAt, pinnedAt }) as ConversationSummary
const options = {
  groupBy: 'date',
  // One minute after midnight in Berlin
  now: Date.parse('2030-05-31T22:01:00Z'),
  format: (text: string, form: Parameters<typeof formatTime>[1]) =>
    formatTime(text, form, 'Europe/Berlin'),
  pinnedApart: true,
} as const

test('conversations stand under their days, as the workspace counts them', () => {
  // Now is 00:01 on June 1 in Berlin. 22:00:30Z is therefore today, while 21:59Z is 23:59 on May
  // 31, yesterday. May 3 is 29 days back and keeps its day; May 2 is 30 back and falls under its
  // month.
  const conversations = [
    conversation('2030-01-01T08:00:00Z', '2030-01-02T08:00:00Z'),
    conversation('2030-06-02T08:00:00Z'),
    conversation('2030-05-31T22:00:30Z'),
    conversation('2030-05-31T21:59:00Z'),
    conversation('2030-05-03T08:00:00Z'),
    conversation('2030-05-31T08:00:00Z'),
    conversation('2030-05-02T08:00:00Z'),
  ]
  const labels = (facts = {}) =>
    groupConversations(conversations, { ...options, ...facts }).map(
      ({ label, items }) => `${label}: ${items.length}`,
    )
  expect(labels()).toEqual([
    'Pinned: 1',
    'June 2030: 1',
    'Today: 1',
    'Yesterday: 2',
    'May 3: 1',
    'May 2030: 1',
  ])
  // Not set apart, the pinned one goes by updatedAt.
  expect(labels({ pinnedApart: false })[0]).toBe('January 2030: 1')
  expect(labels({ groupBy: 'none' })).toEqual(['All conversations: 7'])
  expect(groupConversations([], { ...options, groupBy: 'none' })).toEqual([])
})
