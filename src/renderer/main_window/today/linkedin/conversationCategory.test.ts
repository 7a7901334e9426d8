/*
 * Checks how a judgment, the direction of the last message and the calendar together decide a
 * conversation's category. Each row of the table overrides parts of one default thread, an
 * unanswered message from Friday seen on Monday, and names the category that must come out. A
 * second test ties the weekday count to the time zone passed in.
 */
import { expect, test } from 'vitest'
import {
  type LinkedInJudgment,
  newLinkedInThreadReview,
} from '../../../../shared/records/linkedIn.ts'
import { countWeekdaysSince, linkedInConversationCategory } from './conversationCategory.ts'

const friday = '2030-05-03T15:00:00Z'
/**
 * After Friday only Monday itself counts, so the count is 1 and just meets the threshold of 1 used
 * below; on Sunday it is still 0.
 */
const monday = '2030-05-06T07:00:00Z'

test.each<{
  name: string
  judged: Partial<LinkedInJudgment>
  last?: 'incoming' | 'outgoing'
  now?: string
  isOld?: boolean
  is: string
}>([
  { name: 'asks something', judged: { category: 'needs-reply' }, is: 'needs-reply' },
  {
    name: 'is answered since',
    judged: { category: 'needs-reply' },
    last: 'outgoing',
    is: 'low-priority',
  },
  {
    name: 'was judged before its last message',
    judged: { category: 'needs-reply' },
    isOld: true,
    is: 'low-priority',
  },
  { name: 'is settled', judged: { category: 'needs-reply', resolved: true }, is: 'low-priority' },
  { name: 'waits since Friday, on Monday', judged: {}, last: 'outgoing', is: 'follow-up' },
  {
    name: 'the same on Sunday',
    judged: {},
    last: 'outgoing',
    now: '2030-05-05T15:00:00Z',
    is: 'low-priority',
  },
  {
    name: 'is to wait longer',
    judged: { followUpAfter: '2030-05-07' },
    last: 'outgoing',
    is: 'low-priority',
  },
])('a conversation that $name', ({ judged, last = 'incoming', now = monday, isOld, is }) => {
  const message = { id: '1', direction: last, sender: 'Ida', at: friday, text: 'Shall we?' }
  const evidence = {
    url: 'https://www.linkedin.com/messaging/thread/1/',
    activityAt: friday,
    sender: 'Ida',
    messages: [message],
  }
  const judgment: LinkedInJudgment = {
    category: 'follow-up',
    summary: 'A',
    reason: 'A',
    draft: '',
    unansweredRequest: true,
    evidenceMessageId: '1',
    evidenceQuote: 'Shall',
    resolved: false,
    followUpAfter: null,
    ...judged,
  }
  // A judgment holds only while judgedRevision equals the thread's revision, so 'a' makes it
  // outdated and 'b' keeps it current.
  const thread = {
    ...newLinkedInThreadReview(evidence, 'b'),
    judgment,
    judgedRevision: isOld ? 'a' : 'b',
  }
  expect(linkedInConversationCategory(thread, { followUpWeekdays: 1 }, now, 'UTC')).toBe(is)
})

test('days are those of the user', () => {
  expect(countWeekdaysSince('2030-05-05T23:00:00Z', monday, 'UTC')).toBe(1)
  // 23:00 UTC on Sunday is already 01:00 on Monday in Berlin, and the first day itself is never
  // counted.
  expect(countWeekdaysSince('2030-05-05T23:00:00Z', monday, 'Europe/Berlin')).toBe(0)
})
