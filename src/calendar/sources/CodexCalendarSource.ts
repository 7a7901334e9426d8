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
import { ProductError } from '../../shared/errors/ProductError.ts'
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
import type { CalendarScanRequest, CalendarScanResult, CalendarSource } from './CalendarSource.ts'
import { instantsOf } from './instantsOf.ts'
import { isRetrySpent } from './isRetrySpent.ts'

interface Needs {
  /** What ChatGPT may read now. */
  access(): Promise<{ accounts: CalendarAccount[] }>
  call(call: ToolCall, signal: AbortSignal): Promise<unknown>
}

interface ToolCall {
  runId: string
  mode: RunMode
  toolName: string
  input: Record<string, unknown>
}

type Answer = Record<string, unknown>
type Position = Pick<CalendarScanProgress, 'cursor' | 'offset' | 'complete'>

const mostPages = 20
const pageSize = 100

const tools: Record<CalendarConnectorId, string> = {
  'google-calendar': 'mcp__codex_google_calendar__search_events',
  'microsoft-calendar': 'mcp__codex_microsoft_outlook_calendar__search_events',
}

/** Reads the calendars that are connected in ChatGPT, page by page and without any model. */
export class CodexCalendarSource implements CalendarSource {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async accounts() {
    return (await this.#needs.access()).accounts
  }

  async scan(request: CalendarScanRequest): Promise<CalendarScanResult> {
    const { account, runProfile, checkpoint, signal, execution, onCheckpoint } = request
    if (runProfile.providerId !== 'openai') {
      const message = 'This calendar connection requires ChatGPT to be selected for this work.'
      throw new ProductError('policy-blocked', message)
    }
    const accounts = await this.accounts()
    if (!accounts.some(({ identityKey }) => identityKey === account.identityKey)) {
      throw new ProductError('policy-blocked', 'Calendar account access changed.')
    }
    const isResumed = checkpoint?.sourceIdentityKey === account.identityKey
    let progress = isResumed ? checkpoint : emptyProgress(account)
    if (isResumed) {
      const count = progress.events.length
      diagnostics.emit('calendar.scan-progress', { count, outcome: 'ready' })
      if (progress.complete) return progress
    }

    const runId = randomUUID()
    const size = routineBatchSize(execution?.recoveryStrategy, pageSize)
    const seen = new Set([progress.cursor])
    let hasBegunAgain = false
    const giveUp = (failure: SourceFailure) => ({ ...progress, complete: false, failure })

    for (let page = routineBatchSize(execution?.recoveryStrategy, mostPages); page > 0; page--) {
      if (!hasTimeForStage(execution, 'read')) {
        await onCheckpoint?.(progress)
        return { ...progress, continuation: { reason: 'time-budget', checkpoint: progress } }
      }
      let answer: unknown
      try {
        answer = await this.#read(request, { runId, size, progress })
      } catch (error) {
        if (signal.aborted) throw error
        const failure = classifySourceFailure(error, 'scan')
        if (!hasBegunAgain && isStalePosition(failure, progress)) {
          try {
            await claimRetryOrYield(execution, signal)
          } catch (refusal) {
            if (!isRetrySpent(refusal)) throw refusal
            return giveUp({ stage: 'scan', code: 'run-limit', count: 1 })
          }
          diagnostics.capture('calendar.refresh-issue', error, {
            ...{ resource: 'calendar', stage: 'scan', outcome: 'retrying' },
          })
          hasBegunAgain = true
          progress = emptyProgress(account)
          seen.clear()
          await onCheckpoint?.(progress)
          continue
        }
        const hasRead = progress.events.length > 0 || progress.cancelled.length > 0
        if (!hasRead && !isResumed) throw error
        diagnostics.capture('calendar.refresh-issue', error, {
          ...{ resource: 'calendar', stage: 'scan', outcome: 'partial' },
        })
        return giveUp(failure)
      }

      const parse = await parseCalendarToolOutput([answer], account, request.timezone)
      const { unreadable, unresolved } = parse
      if (!parse.recognized || unresolved > unreadable.length) return giveUp(unusableOutput)
      const position = nextPosition(asMap(unwrapConnectorAnswer(answer)) ?? {}, {
        ...{ progress, size, seen },
        isOutlook: account.connectorId === 'microsoft-calendar',
      })
      if (!position) return giveUp({ stage: 'scan', code: 'incomplete', count: 1 })
      const { identityKey: sourceIdentityKey } = account
      const events = parse.events.map((event) => ({ ...event, sourceIdentityKey }))
      const next = checkScanProgress({
        ...progress,
        ...position,
        events: uniqueEvents([...progress.events, ...events]),
        cancelled: uniqueReferences([...progress.cancelled, ...parse.cancelled]),
        unreadable: addUnreadable(progress, unreadable, events),
      })
      // A single odd entry costs only itself; when nothing can be read, the answers have changed.
      const isUnusable = next.events.length === 0 && (next.unreadable?.length ?? 0) > 1
      if (next.complete && isUnusable) return giveUp(unusableOutput)
      progress = next
      await onCheckpoint?.(progress)
      diagnostics.emit('calendar.scan-progress', {
        count: progress.events.length,
        outcome: progress.complete ? 'completed' : 'partial',
      })
      if (progress.complete) return progress
    }
    return { ...progress, continuation: { reason: 'page-limit', checkpoint: progress } }
  }

  #read(
    { account, range, timezone, signal, execution }: CalendarScanRequest,
    { runId, size, progress }: { runId: string; size: number; progress: CalendarScanProgress },
  ) {
    const { cursor, offset } = progress
    const [begin, end] = instantsOf(range, timezone)
    const input =
      account.connectorId === 'google-calendar'
        ? {
            ...{ time_min: begin, time_max: end, timezone_str: timezone },
            ...{ max_results: size, next_page_token: cursor },
          }
        : { query: '', filters: { start: begin, end }, size, from_index: offset, cursor }
    return runRoutineStage({
      stage: 'read',
      failureLog: 'caller',
      signal,
      timeoutMs: remainingTime(AgentRunBudgets.read.timeoutMs, execution),
      work: (stageSignal) =>
        this.#needs.call(
          { runId, mode: 'calendar-refresh', toolName: tools[account.connectorId], input },
          stageSignal,
        ),
    })
  }
}

const unusableOutput: SourceFailure = { stage: 'scan', code: 'invalid-output', count: 1 }

function emptyProgress({ identityKey }: CalendarAccount): CalendarScanProgress {
  return {
    sourceIdentityKey: identityKey,
    ...{ events: [], cancelled: [], cursor: null, offset: 0, complete: false },
  }
}

/** The provider no longer knows the page at which the scan was to go on. */
function isStalePosition(
  { code, httpStatus }: SourceFailure,
  { cursor, offset }: CalendarScanProgress,
) {
  const isRefused = code === 'invalid-request' || code === 'not-found' || httpStatus === 410
  return isRefused && (cursor !== null || offset > 0)
}

interface Turned {
  progress: CalendarScanProgress
  size: number
  /** The page tokens that this scan has used. */
  seen: Set<string | null>
  isOutlook: boolean
}

/** Where the next page begins; nothing when there is one that can't be reached. */
function nextPosition(
  answer: Answer,
  { progress, size, seen, isOutlook }: Turned,
): Position | undefined {
  const { cursor, offset } = progress
  const token = firstText(answer.next_page_token ?? answer.next_cursor ?? answer.nextCursor)
  if (token) {
    if (seen.has(token)) return undefined
    seen.add(token)
    return { cursor: token, offset, complete: false }
  }
  const list = answer.events ?? answer.value ?? answer.results
  const count = Array.isArray(list) ? list.length : 0
  const hasMore = answer.has_more === true || answer.hasMore === true
  const seemsFull = count >= size && answer.has_more !== false
  if (isOutlook && count > 0 && (hasMore || seemsFull)) {
    return { cursor: null, offset: offset + count, complete: false }
  }
  if (hasMore || answer['@odata.nextLink']) return undefined
  return { cursor, offset, complete: true }
}
