/*
 * Turns a page request into a half-open range of run indexes, `startRun` included and `endRun`
 * not, that stays within the conversation.
 */
import { ProductError } from '../errors/ProductError.ts'
import type { ConversationPageRequest } from '../records/conversations.ts'

/** Which runs of a conversation a page holds. The cursor of an `around` page is its target's run. */
export function runPageWindow(
  totalRuns: number,
  { direction, cursor, limit }: Pick<ConversationPageRequest, 'direction' | 'cursor' | 'limit'>,
) {
  const count = clamp(limit, 1, 50)
  if (direction === 'older') {
    // The cursor is the first run not wanted. Of 45 runs with a limit of 20, no cursor gives 25 to
    // 45, then cursor 25 gives 5 to 25.
    const endRun = clamp(cursor ?? totalRuns, 0, totalRuns)
    return { startRun: Math.max(0, endRun - count), endRun }
  }
  const startRun = firstRun()
  return { startRun, endRun: Math.min(totalRuns, startRun + count) }

  function firstRun() {
    const lastStart = Math.max(0, totalRuns - count)
    if (direction === 'latest') return lastStart
    if (direction === 'newer') return clamp(cursor ?? 0, 0, totalRuns)
    if (cursor === null) throw messageGoneError()
    // Near an end the window shifts instead of shrinking: cursor 40 would start at 30, but starts
    // at 25.
    return clamp(cursor - Math.floor(count / 2), 0, lastStart)
  }
}

function messageGoneError() {
  return new ProductError(
    'not-found',
    'The matching message is no longer in this conversation. Search again.',
  )
}

function clamp(value: number, minimum: number, maximum: number) {
  return Math.min(maximum, Math.max(minimum, value))
}
