/*
 * Reads a calendar by calling the connector's search tool page after page. Each answer is parsed,
 * merged into the progress and saved, and the position for the next page is worked out from it: a
 * token, or for Outlook also an offset. The scan ends when nothing is left, or with a continuation
 * when pages or time run out. A failure is returned with what has been read so far; if the
 * position was refused, the scan first begins again from the first page, once.
 */
import { randomUUID } from 'node:crypto'
import { unwrapConnectorAnswer } from '../../runtime/connectors/unwrapConnectorAnswer.ts'
import { routineBatchSize } from '../../runtime/stages/routineBatchSize.ts'
import { runRoutineStage } from '../../runtime/stages/runRoutineStage.ts'
import {
  AgentRunBudgets,
  claimRetryOrYield,
  hasTimeForStage,
  remainingTime,
} from '../../runtime/stages/stageBudgets.ts'
import { asMap } from '../../shared/asMap.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import { classifySourceFailure } from '../../shared/node/errors/classifySourceFailure.ts'
import type {
  CalendarAccount,
  CalendarConnectorId,
  CalendarScanProgress,
} from '../../shared/records/calendar.ts'
import type { RunMode } from '../../shared/records/runProfiles.ts'
import { firstText } from '../events/firstText.ts'
import { parseCalendarToolOutput } from '../events/parseCalendarToolOutput.ts'
import { checkScanProgress } from '../state/checkScanProgress.ts'
import { uniqueReferences } from '../state/eventReferences.ts'
import { addUnreadable, uniqueEvents } from '../state/mergeCalendarEvents.ts'
import type { CalendarScanRequest, CalendarScanResult } from './CalendarSource.ts'
import { instantsOf } from './instantsOf.ts'
import { isRetrySpent } from './isRetrySpent.ts'

export interface ToolCall {
  runId: string
  mode: RunMode
  toolName: string
  input: Record<string, unknown>
}

type CallTool = (call: ToolCall, signal: AbortSignal) => Promise<unknown>
type Position = Pick<CalendarScanProgress, 'cursor' | 'offset' | 'complete'>

const mostPages = 20
/**
 * Also the measure of a full page: an Outlook answer with this many entries is taken to have more
 * behind it. The recovery strategy may change the number for a scan.
 */
const pageSize = 100

const tools: Record<CalendarConnectorId, string> = {
  'google-calendar': 'mcp__codex_google_calendar__search_events',
  'microsoft-calendar': 'mcp__codex_microsoft_outlook_calendar__search_events',
}

/** One scan, page after page. */
export class CodexCalendarScan {
  #request: CalendarScanRequest
  #call: CallTool
  /**
   * All tool calls of this scan go out under the same run id.
   */
  #runId = randomUUID()
  #pageSize: number
  #isResumed: boolean
  #progress: CalendarScanProgress
  /** The page tokens that this scan has used. */
  #seen: Set<string | null>
  /**
   * Allows one new beginning per scan; without it, a provider that keeps refusing its own tokens
   * could send the scan back again and again.
   */
  #hasBegunAgain = false

  constructor(request: CalendarScanRequest, call: CallTool) {
    this.#request = request
    this.#call = call
    this.#pageSize = routineBatchSize(request.execution?.recoveryStrategy, pageSize)
    const { checkpoint, account } = request
    const saved = checkpoint?.sourceIdentityKey === account.identityKey ? checkpoint : undefined
    this.#isResumed = saved !== undefined
    this.#progress = saved ?? emptyProgress(account)
    // The token that the scan starts with counts as used, so an answer that names it again is
    // recognised as a circle.
    this.#seen = new Set([this.#progress.cursor])
    if (saved) {
      const count = saved.events.length
      diagnostics.emit('calendar.scan-progress', { count, outcome: 'ready' })
    }
  }

  async run(): Promise<CalendarScanResult> {
    const { execution, onCheckpoint } = this.#request
    let pagesLeft = routineBatchSize(execution?.recoveryStrategy, mostPages)
    // Counted down for every attempt, whether or not it gives a page, so a new beginning uses up
    // one as well.
    while (!this.#progress.complete && pagesLeft-- > 0) {
      if (!hasTimeForStage(execution, 'read')) {
        // Saved again even if nothing was read in this turn, since the caller expects a saved
        // checkpoint behind a continuation.
        await onCheckpoint?.(this.#progress)
        return this.#continueLater('time-budget')
      }
      const failure = await this.#turnPage()
      // The progress is that of the last page that was saved; nothing of a page that couldn't be
      // used is in it.
      if (failure) return { ...this.#progress, complete: false, failure }
    }
    return this.#progress.complete ? this.#progress : this.#continueLater('page-limit')
  }

  #continueLater(reason: 'page-limit' | 'time-budget'): CalendarScanResult {
    return { ...this.#progress, continuation: { reason, checkpoint: this.#progress } }
  }

  /** Answers why the scan can't go on. */
  async #turnPage(): Promise<SourceFailure | undefined> {
    let answer: unknown
    try {
      answer = await this.#readPage()
    } catch (error) {
      return this.#settleFailure(error)
    }
    const { account, timezone } = this.#request
    const parse = await parseCalendarToolOutput([answer], account, timezone)
    const { unreadable, unresolved } = parse
    // Entries that can be named are put aside as unreadable, but none may go missing unnoticed.
    // With 3 unresolved and 3 named the scan goes on; with 3 unresolved and 2 named the page is
    // refused.
    if (!parse.recognized || unresolved > unreadable.length) return unusableOutput
    // Worked out before anything is merged: if the next page can't be reached, this page isn't
    // saved either and the scan ends as incomplete.
    const position = this.#nextPosition(asMap(unwrapConnectorAnswer(answer)) ?? {})
    if (!position) return { stage: 'scan', code: 'incomplete', count: 1 }
    const { identityKey: sourceIdentityKey } = account
    const events = parse.events.map((event) => ({ ...event, sourceIdentityKey }))
    // Merged without duplicates, because pages may overlap and a resumed scan may meet events that
    // it already has.
    const progress = checkScanProgress({
      ...this.#progress,
      ...position,
      events: uniqueEvents([...this.#progress.events, ...events]),
      cancelled: uniqueReferences([...this.#progress.cancelled, ...parse.cancelled]),
      unreadable: addUnreadable(this.#progress, unreadable, events),
    })
    // A single odd entry costs only itself; when nothing can be read, the answers have changed.
    const isUnusable = progress.events.length === 0 && (progress.unreadable?.length ?? 0) > 1
    // Judged at the last page, when later ones can no longer bring events. No event and 2
    // unreadable entries is refused, no event and 1 is accepted.
    if (progress.complete && isUnusable) return unusableOutput
    await this.#save(progress)
  }

  async #save(progress: CalendarScanProgress) {
    // Set before the callback, so that the scan and its checkpoint are the same object.
    this.#progress = progress
    await this.#request.onCheckpoint?.(progress)
    diagnostics.emit('calendar.scan-progress', {
      count: progress.events.length,
      outcome: progress.complete ? 'completed' : 'partial',
    })
  }

  #readPage() {
    const { account, range, timezone, signal, execution } = this.#request
    const { cursor, offset } = this.#progress
    // The range is turned into instants by the time zone of the workspace, as both tools take a
    // beginning and an end in time.
    const [begin, end] = instantsOf(range, timezone)
    const size = this.#pageSize
    // Google goes on by its token alone. Outlook is given both the offset and the token, as its
    // answers may go on by either.
    const input =
      account.connectorId === 'google-calendar'
        ? {
            time_min: begin,
            time_max: end,
            timezone_str: timezone,
            max_results: size,
            next_page_token: cursor,
          }
        : { query: '', filters: { start: begin, end }, size, from_index: offset, cursor }
    const toolName = tools[account.connectorId]
    // The time limit takes account of what remains of the budget, and the stage's own signal is
    // handed to the call so that it can be stopped.
    return runRoutineStage({
      stage: 'read',
      failureLog: 'caller',
      signal,
      timeoutMs: remainingTime(AgentRunBudgets.read.timeoutMs, execution),
      work: (stageSignal) =>
        this.#call({ runId: this.#runId, mode: 'calendar-refresh', toolName, input }, stageSignal),
    })
  }

  /** Begins anew when only the position has expired, and keeps what was read before. */
  async #settleFailure(error: unknown): Promise<SourceFailure | undefined> {
    const { signal, execution, account } = this.#request
    // An abort is thrown on as it is and never turned into a partial result.
    if (signal.aborted) throw error
    const failure = classifySourceFailure(error, 'scan')
    const record = (outcome: 'partial' | 'retrying') => {
      const fields = { resource: 'calendar', stage: 'scan', outcome } as const
      diagnostics.capture('calendar.refresh-issue', error, fields)
    }
    if (!this.#hasBegunAgain && isStalePosition(failure, this.#progress)) {
      try {
        await claimRetryOrYield(execution, signal)
      } catch (refusal) {
        if (!isRetrySpent(refusal)) throw refusal
        // The position can't be used and no retry is left, so the limit is given as the reason.
        return { stage: 'scan', code: 'run-limit', count: 1 }
      }
      record('retrying')
      this.#hasBegunAgain = true
      // The second pass may be given the same tokens as the first, and they must not be taken for
      // a circle.
      this.#seen.clear()
      await this.#save(emptyProgress(account))
      // No failure is returned, so the loop in `run` goes on with the first page.
      return undefined
    }
    const { events, cancelled } = this.#progress
    // With nothing to keep, the error itself goes to the caller. A resumed scan returns a failure
    // even when empty, as it stands on earlier work.
    if (!this.#isResumed && events.length + cancelled.length === 0) throw error
    record('partial')
    return failure
  }

  /** Nothing when there is a page that can't be reached. */
  #nextPosition(answer: Record<string, unknown>): Position | undefined {
    const { cursor, offset } = this.#progress
    const token = firstText(answer.next_page_token ?? answer.next_cursor ?? answer.nextCursor)
    if (token) {
      // A token that was used before would lead round in a circle, so the scan counts as
      // incomplete.
      if (this.#seen.has(token)) return undefined
      this.#seen.add(token)
      return { cursor: token, offset, complete: false }
    }
    const list = answer.events ?? answer.value ?? answer.results
    const count = Array.isArray(list) ? list.length : 0
    const hasMore = answer.has_more === true || answer.hasMore === true
    // Some answers don't say whether there is more. With a page size of 100, 100 entries count as
    // full unless `has_more` is false, and 99 don't.
    const seemsFull = count >= this.#pageSize && answer.has_more !== false
    const isOutlook = this.#request.account.connectorId === 'microsoft-calendar'
    // From offset 200 with 100 entries, the next page starts at 300. An empty page is excluded
    // because the offset would stay the same.
    if (isOutlook && count > 0 && (hasMore || seemsFull)) {
      return { cursor: null, offset: offset + count, complete: false }
    }
    // The answer speaks of more but gives no usable way there; calling this complete would hide
    // missing events.
    if (hasMore || answer['@odata.nextLink']) return undefined
    return { cursor, offset, complete: true }
  }
}

const unusableOutput: SourceFailure = { stage: 'scan', code: 'invalid-output', count: 1 }

function emptyProgress({ identityKey }: CalendarAccount): CalendarScanProgress {
  return {
    sourceIdentityKey: identityKey,
    events: [],
    cancelled: [],
    cursor: null,
    offset: 0,
    complete: false,
  }
}

/** The provider no longer knows the page at which the scan was to go on. */
function isStalePosition(
  { code, httpStatus }: SourceFailure,
  { cursor, offset }: CalendarScanProgress,
) {
  // Such a refusal points to the position only when there is one. On the first page, with no
  // cursor and offset 0, the request itself was refused, and beginning anew would change nothing.
  const isRefused = code === 'invalid-request' || code === 'not-found' || httpStatus === 410
  return isRefused && (cursor !== null || offset > 0)
}
