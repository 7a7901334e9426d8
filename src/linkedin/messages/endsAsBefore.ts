import { foldQuote } from '../../shared/findQuote.ts'
import type { LinkedInMessage } from '../../shared/records/linkedIn.ts'

const dayMs = 24 * 60 * 60_000

/**
 * Whether nothing has been written in a conversation since it was read before. Each time a model reads
 * more or fewer of the messages, and is some hours off: what the user was done with must not come back
 * for that.
 */
export function endsAsBefore(before: LinkedInMessage[], now: LinkedInMessage[]) {
  const [known, last] = [before.at(-1), now.at(-1)]
  if (!known || !last) return false
  const isLast = ({ direction, text }: LinkedInMessage) =>
    direction === last.direction && foldQuote(text) === foldQuote(last.text)
  const timesSaid = (messages: LinkedInMessage[]) => messages.filter(isLast).length
  const apartMs = Math.abs(Date.parse(last.at) - Date.parse(known.at))
  return isLast(known) && apartMs < dayMs && timesSaid(now) <= timesSaid(before)
}
