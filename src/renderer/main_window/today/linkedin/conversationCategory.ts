import type {
  LinkedInJudgment,
  LinkedInMessagesPreferences,
  LinkedInThreadReview,
} from '../../../../shared/records/linkedIn.ts'
import { formatTime } from '../../shell/helpers/formatTime.ts'

export type ConversationCategory = LinkedInJudgment['category']

export const LinkedInCategoryLabels: Record<ConversationCategory, string> = {
  'needs-reply': 'Needs a reply',
  'follow-up': 'Follow up',
  'low-priority': 'Low priority',
}

const dayMs = 24 * 60 * 60_000

/** A judgment of earlier messages says nothing of the present ones. */
export function isJudged({ judgment, judgedRevision, revision }: LinkedInThreadReview) {
  return judgment !== null && judgedRevision === revision
}

/** New messages make a handled conversation count again. */
export function isHandled({ handledRevision, revision }: LinkedInThreadReview) {
  return handledRevision === revision
}

/** Where a conversation stands today: what the AI saw in it, and who has written last. */
export function linkedInConversationCategory(
  thread: LinkedInThreadReview,
  { followUpWeekdays }: Pick<LinkedInMessagesPreferences, 'followUpWeekdays'>,
  now: string,
  timeZone: string,
): ConversationCategory {
  const { judgment, evidence } = thread
  const latest = evidence.messages.at(-1)
  if (!judgment || judgment.resolved || !isJudged(thread) || !latest) return 'low-priority'
  const { category, unansweredRequest, followUpAfter } = judgment
  if (category === 'needs-reply' && latest.direction === 'incoming') return 'needs-reply'
  const isWaiting = latest.direction === 'outgoing' && unansweredRequest
  if (category !== 'follow-up' || !isWaiting) return 'low-priority'
  if (followUpAfter && followUpAfter > formatTime(now, 'isoDate', timeZone)) return 'low-priority'
  return countWeekdaysSince(latest.at, now, timeZone) >= followUpWeekdays
    ? 'follow-up'
    : 'low-priority'
}

/** The Mondays to Fridays after the first day, up to the second. */
export function countWeekdaysSince(from: string, to: string, timeZone: string) {
  const [first, last] = [from, to].map((time) => Date.parse(formatTime(time, 'isoDate', timeZone)))
  let count = 0
  for (let day = first! + dayMs; day <= last!; day += dayMs) {
    if (new Date(day).getUTCDay() % 6 !== 0) count++
  }
  return count
}
