/*
 * Keeps conversations in memory and answers what the window asks about them: the sidebar, the
 * searched list and pages of one conversation. Tests change a single map through `add`, `append`
 * and `lose`, and the functions in `answers` look into it on each request, so a change shows in
 * the next answer. A summary is worked out once, in `add`, while pages are cut from the runs as
 * they stand when read.
 */
import { isMessageEvent } from '../../src/shared/conversations/messageEvents.ts'
import { runPageWindow } from '../../src/shared/conversations/runPageWindow.ts'
import { ProductError } from '../../src/shared/errors/ProductError.ts'
import type {
  ConversationPageRequest,
  ConversationSummary,
} from '../../src/shared/records/conversations.ts'
import type { RunEvent } from '../../src/shared/records/runs.ts'
import type { Answers } from './AnswerTable.ts'
import { makeRun } from './conversations.ts'

type Facts = Partial<ConversationSummary>

/** Conversations as the window asks for them, of any length and with any delay. */
export class AnsweredConversations {
  /**
   * Insertion order is the order of the lists. Adding an id again replaces its entry but keeps its
   * place.
   */
  readonly #conversations = new Map<string, { summary: ConversationSummary; runs: RunEvent[][] }>()
  /** Waited for before a conversation is read. */
  beforeRead = async (_conversationId: string) => {}

  /**
   * Expects the runs, and the events in each, oldest first. The array is kept, not copied, so
   * `append` also grows the caller's array.
   */
  add(conversationId: string, runs: RunEvent[][], facts: Facts = {}) {
    // Without runs, or with an empty last run, the time is now.
    const updatedAt = runs.at(-1)?.at(-1)?.occurredAt ?? new Date().toISOString()
    // `facts` is spread last and so wins over the derived fields, such as `messageCount`.
    const summary: ConversationSummary = {
      conversationId,
      runId: runs.at(-1)?.[0]?.runId ?? 'none',
      title: conversationId,
      titleSource: 'automatic',
      startedAt: updatedAt,
      updatedAt,
      lastViewedAt: updatedAt,
      pinnedAt: null,
      archivedAt: null,
      trashedAt: null,
      status: 'completed',
      unread: false,
      attention: 'none',
      messageCount: runs.flat().filter(isMessageEvent).length,
      searchMatch: null,
      ...facts,
    }
    this.#conversations.set(conversationId, { summary, runs })
  }

  /** It is still listed, but can't be read any more. */
  lose(conversationId: string) {
    // Assigns a new array instead of emptying the old one, which may belong to the caller. An
    // unknown id throws.
    this.#conversations.get(conversationId)!.runs = []
  }

  /**
   * The summary stays as `add` made it, so `messageCount`, `runId` and `updatedAt` don't follow
   * the new run.
   */
  append(conversationId: string, run: RunEvent[]) {
    this.#conversations.get(conversationId)!.runs.push(run)
  }

  get answers(): Answers {
    return {
      'runtime.conversations.sidebar': () => ({ pinned: [], recent: this.#list('active') }),
      'runtime.conversations.list': ({ scope, text }) => {
        // The search is case-sensitive.
        const items = this.#list(scope).filter(
          ({ title, searchMatch }) => title.includes(text) || searchMatch?.excerpt.includes(text),
        )
        return { items, total: items.length, nextCursor: null }
      },
      'runtime.conversations.read': async ({ conversationId, page }) => {
        // The conversation is looked up after this wait, so one that is lost meanwhile is answered
        // as not found.
        await this.beforeRead(conversationId)
        return this.#read(conversationId, page)
      },
      'runtime.conversations.promptHistory': { items: [] },
      'runtime.queue.list': { turns: [] },
    }
  }

  #list(scope: 'active' | 'archived' | 'trash') {
    return [...this.#conversations.values()]
      .map(({ summary }) => summary)
      .filter(({ archivedAt, trashedAt }) => {
        // Trash goes before archive: a conversation with both dates is listed in the trash alone.
        if (trashedAt) return scope === 'trash'
        return scope === (archivedAt ? 'archived' : 'active')
      })
  }

  #read(conversationId: string, { target, ...page }: ConversationPageRequest) {
    const conversation = this.#conversations.get(conversationId)
    // An unknown id and a lost conversation fail alike. `AnswerTable` passes a `ProductError` on
    // without logging it.
    if (!conversation?.runs.length) throw new ProductError('not-found', 'Conversation not found')
    const { summary, runs } = conversation
    // Pages are counted in runs, not events. A target that is the third run gives cursor 2.
    const cursor = target ? runs.findIndex(([first]) => first!.runId === target.runId) : page.cursor
    // `endRun` is exclusive: of 10 runs, a window from 4 to 7 holds runs 4, 5 and 6, with older
    // and newer ones around it.
    const { startRun, endRun } = runPageWindow(runs.length, { ...page, cursor })
    return {
      summary,
      events: runs.slice(startRun, endRun).flat(),
      startRun,
      endRun,
      totalRuns: runs.length,
      hasOlder: startRun > 0,
      hasNewer: endRun < runs.length,
    }
  }
}

/** A run with its steps, as long as one wants. */
export function makeLongRun(runId: string, text: string, steps: number, minute = 0) {
  // Numbers start at 0, so two steps of `run-1` get the ids `run-1 0` and `run-1 1`.
  const calls = Array.from({ length: steps }, (_, number) => ({
    type: 'tool' as const,
    toolCallId: `${runId} ${number}`,
    toolName: 'mcp__tav__memory_read',
    phase: 'completed',
    targetLabel: `Notes/${number}.md`,
  }))
  return makeRun(
    runId,
    [
      { type: 'user', text: `What about ${runId}?` },
      ...calls,
      { type: 'assistant', text, partial: false },
      { type: 'completed', sessionId: null },
    ],
    minute,
  )
}
