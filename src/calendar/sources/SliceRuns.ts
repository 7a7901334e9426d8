import { randomUUID } from 'node:crypto'
import type { ConnectorRead } from '../../runtime/policy/connectorPorts.ts'
import { configureRun } from '../../runtime/profiles/configureRun.ts'
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import type { RuntimeRegistry } from '../../runtime/registry/RuntimeRegistry.ts'
import { runRuntimeStage } from '../../runtime/stages/runRuntimeStage.ts'
import { AgentRunBudgets, remainingTime } from '../../runtime/stages/stageBudgets.ts'
import type { SourceAccess } from '../../runtime/tools/SourceAccess.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import type { CalendarConnectorId, CalendarScanSlice } from '../../shared/records/calendar.ts'
import { matchesToolPattern } from '../../shared/runtime/matchesToolPattern.ts'
import { parseCalendarToolOutput } from '../events/parseCalendarToolOutput.ts'
import type { CalendarSliceRead } from './CalendarSliceRead.ts'
import type { CalendarScanRequest } from './CalendarSource.ts'
import { calendarProvider } from './calendarProvider.ts'
import { type CalendarRead, coversSlice } from './coversSlice.ts'
import { failedRead, failureOf, reasonOf, skipUnreadable } from './judgeSlice.ts'
import { SliceAnswer } from './SliceAnswer.ts'
import { slicePrompt } from './slicePrompt.ts'

export interface SliceNeeds {
  registry: Pick<RuntimeRegistry, 'connection' | 'start' | 'cancel'>
  workspaceId: string
  workspacePath: string
  /** What Claude may read now. */
  access(): ReturnType<SourceAccess['listCalendarAccounts']>
}

/** What the tools have given a run. */
interface Buffer {
  connectorId: CalendarConnectorId
  reads: CalendarRead[]
  /** Of the last read, when it has failed. */
  failure?: SourceFailure
  /** The calendar was last seen to ask for a new sign-in. */
  isSignedOut?: boolean
}

const calendarTools: Record<CalendarConnectorId, string[]> = {
  'google-calendar': ['mcp__claude_ai_Google_Calendar__list_events'],
  'microsoft-calendar': [
    'mcp__claude_ai_Microsoft_365__outlook_calendar_search',
    'mcp__claude_ai_Microsoft_365__read_resource',
  ],
}

const signInNeeded: SourceFailure = { stage: 'read', count: 1, code: 'authentication' }

/** One run of the AI for each part of a calendar that is to be read. */
export class SliceRuns {
  #needs: SliceNeeds
  #buffers = new Map<string, Buffer>()

  constructor(needs: SliceNeeds) {
    this.#needs = needs
  }

  observe({ runId, operation, input }: ConnectorRead, output: unknown) {
    const buffer = this.#buffers.get(runId)
    if (buffer?.connectorId !== operation.connectorId) return
    buffer.reads.push({ input, output })
    delete buffer.failure
  }

  observeFailure({ runId, operation }: ConnectorRead, failure: SourceFailure) {
    const buffer = this.#buffers.get(runId)
    if (buffer?.connectorId === operation.connectorId) buffer.failure = failure
  }

  /** `hasOthers`: other events of this calendar could be read. */
  async scanSlice(
    request: CalendarScanRequest,
    slice: CalendarScanSlice,
    hasOthers: boolean,
  ): Promise<CalendarSliceRead> {
    const { account, timezone, signal } = request
    const runId = randomUUID()
    const buffer: Buffer = { connectorId: account.connectorId, reads: [] }
    this.#buffers.set(runId, buffer)
    const answer = new SliceAnswer()
    try {
      await this.#run(runId, request, slice, answer, buffer)
    } catch (error) {
      if (signal.aborted || !(error instanceof RoutineStageError)) throw error
      answer.failure = error
    } finally {
      this.#buffers.delete(runId)
    }

    const outputs = buffer.reads.map(({ output }) => output)
    const parse = await parseCalendarToolOutput(outputs, account, timezone)
    if (!parse.recognized) {
      if (answer.failure) throw answer.failure
      const { failure, isSignedOut } = buffer
      // Its tools are missing then, which by itself doesn't say why.
      if (isSignedOut && (!failure || failure.code === 'unknown')) throw failedRead(signInNeeded)
      if (failure) throw failedRead(failure)
    }
    const seen = skipUnreadable(parse, { request, slice, hasOthers })
    const reason = reasonOf(answer, seen, coversSlice(buffer.reads, slice, request))
    const failure = failureOf(reason, answer.failure ?? buffer.failure, seen.unresolved)
    diagnostics.emit('calendar.scan-coverage', {
      provider: calendarProvider(account),
      calendarScanReason: reason,
      count: seen.events.length,
      unresolvedEvents: seen.unresolved,
      continuationAvailable: seen.continuation !== null,
      outcome: reason === 'complete' ? 'completed' : 'partial',
      ...(failure && { failureCode: failure.code }),
    })
    return {
      ...seen,
      complete: reason === 'complete',
      confirmed: answer.isCompleted && !answer.failure && answer.saysComplete === true,
      ...(failure && { failure }),
      ...(answer.configuration && {
        effectiveProfile: answer.configuration.effective,
        fallbackReason: answer.configuration.fallbackReason,
      }),
    }
  }

  async #run(
    runId: string,
    request: CalendarScanRequest,
    slice: CalendarScanSlice,
    answer: SliceAnswer,
    buffer: Buffer,
  ) {
    const { registry, workspaceId, workspacePath, access } = this.#needs
    const { account, runProfile, signal, execution } = request
    if (runProfile.providerId !== 'anthropic') {
      const message = 'This calendar connection requires Claude to be selected for this work.'
      throw new ProductError('policy-blocked', message)
    }
    const { accounts, signedOutIds, allowedConnectorTools, externalAccounts } = await access()
    if (!accounts.some(({ identityKey }) => identityKey === account.identityKey)) {
      throw new ProductError('policy-blocked', 'Calendar account access changed.')
    }
    buffer.isSignedOut = signedOutIds.includes(account.accountId)
    const tools = calendarTools[account.connectorId].filter((tool) =>
      allowedConnectorTools.some((pattern) => matchesToolPattern(pattern, tool)),
    )
    if (tools.length === 0) {
      const message = 'Calendar tools are unavailable. Check the connector in Settings.'
      throw new RoutineStageError('connector-unavailable', message)
    }
    const { timeoutMs, maxTurns } = AgentRunBudgets.read
    await runRuntimeStage({
      stage: 'read',
      signal,
      timeoutMs: remainingTime(timeoutMs, execution),
      cancel: () => registry.cancel(runId),
      async start(stageSignal) {
        answer.configuration = await configureRun(registry, runProfile, workspacePath)
        if (stageSignal.aborted) throw new ProductError('cancelled', 'Calendar refresh cancelled.')
        return registry.start({
          runId,
          workspaceId,
          workspacePath,
          mode: 'calendar-refresh',
          runConfiguration: answer.configuration,
          requiredCapabilities: ['calendar.search'],
          allowedConnectorTools: tools,
          connectorDiscoveryEnabled: true,
          routineExecution: { maxTurns, toolFree: false },
          externalAccounts: externalAccounts.filter(
            ({ externalAccountId }) => externalAccountId === account.accountId,
          ),
          prompt: slicePrompt(request, slice, tools),
        })
      },
      async consume({ events }) {
        for await (const event of events) answer.add(event)
      },
    })
  }
}
