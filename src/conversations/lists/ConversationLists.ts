/*
 * Answers what the window asks about the conversations of a workspace. Lists and sidebar go the
 * same way: wait for pending operations, read all descriptors, filter them by metadata, then sort
 * and cut. A list can also search titles and messages, and goes on from a cursor. Reading a single
 * conversation runs as a conversation operation instead, and writes before it reads: it ends an
 * abandoned run and sets the read mark, so that the summary it returns already shows both.
 */
import { isConversationUnread, readStateUpdate } from '../../shared/conversations/readState.ts'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { LastActivityFilter } from '../../shared/records/conversationArrangement.ts'
import type {
  ConversationListPage,
  ConversationListRequest,
  ConversationPage,
  ConversationPageRequest,
  SidebarConversations,
} from '../../shared/records/conversations.ts'
import { runEventSchema } from '../../shared/records/runs.ts'
import type { ConversationOperations } from '../ConversationOperations.ts'
import type { ActiveConversationRuns } from '../runs/ActiveConversationRuns.ts'
import { endAbandonedRun } from '../runs/endAbandonedRun.ts'
import type { ConversationDescriptor, ConversationStore } from '../store/ConversationStore.ts'
import { ConversationTexts } from './ConversationTexts.ts'
import { conversationExcerpt, messageExcerpt } from './conversationExcerpt.ts'
import { conversationListRow } from './conversationListRow.ts'
import { pageConversations } from './pageConversations.ts'
import { sortConversations } from './sortConversations.ts'

interface Needs {
  store: ConversationStore
  operations: ConversationOperations
  activeRuns: ActiveConversationRuns
}

type Filter = (conversation: ConversationDescriptor['metadata']) => boolean

const dayMs = 24 * 60 * 60_000

/** What the window shows of a workspace's conversations: lists, the sidebar and their pages. */
export class ConversationLists {
  #needs: Needs
  #texts: ConversationTexts

  constructor(needs: Needs) {
    this.#needs = needs
    this.#texts = new ConversationTexts(needs.store)
  }

  async listConversations(
    workspaceId: string,
    request: ConversationListRequest,
    signal: AbortSignal,
  ): Promise<ConversationListPage> {
    const { scope, pinned, readState, lastActivity, sort, prioritizePinned = true } = request
    // Lowercased once here, because hasTitle compares it with a lowercased title.
    const text = request.text.trim().toLocaleLowerCase()
    const filters = [
      scopeFilters[scope],
      pinnedFilters[pinned],
      readStateFilters[readState],
      activeSince(lastActivity),
    ]
    const candidates = await this.#list(workspaceId, filters, signal)
    const found = text ? await this.#search(candidates, text, signal) : candidates
    const order = { sort, prioritizePinned }
    // Sorting and paging get the same order, since a cursor holds only for the order it was made
    // in.
    const { items, nextCursor } = pageConversations(sortConversations(found, order), request, order)
    // The place of the match is looked up just for the rows of this page, as each lookup may have
    // to go to the store.
    const rows = items.map(async (conversation) =>
      conversationListRow(conversation, text ? await this.#findMatch(conversation, text) : null),
    )
    // The total counts everything found, not the rows of this page.
    return { items: await Promise.all(rows), total: found.length, nextCursor }
  }

  async listSidebarConversations(
    workspaceId: string,
    {
      lastActivity,
      sort,
      readState,
    }: Pick<ConversationListRequest, 'lastActivity' | 'sort' | 'readState'>,
    signal: AbortSignal,
  ): Promise<SidebarConversations> {
    const filters = [scopeFilters.active, readStateFilters[readState]]
    const shown = await this.#list(workspaceId, filters, signal)
    // Kept out of the shared filters because it limits the recent part only. A pinned conversation
    // last used 100 days ago stays in the sidebar even when the filter says seven days.
    const isRecent = activeSince(lastActivity)
    // Cuts after sorting, so that the rows beyond the count are the last ones in the chosen order.
    const take = (isShown: Filter, count: number) =>
      sortConversations(
        shown.filter(({ metadata }) => isShown(metadata)),
        { sort, prioritizePinned: true },
      )
        .slice(0, count)
        .map((conversation) => conversationListRow(conversation))
    // One part demands a pin and the other its absence, so no conversation appears twice.
    return {
      pinned: take(({ pinnedAt }) => pinnedAt !== null, 500),
      recent: take((record) => record.pinnedAt === null && isRecent(record), 30),
    }
  }

  readConversationPage(
    workspaceId: string,
    conversationId: string,
    request: ConversationPageRequest,
  ): Promise<ConversationPage> {
    const { store, operations, activeRuns } = this.#needs
    return operations.runConversationOperation(workspaceId, conversationId, async () => {
      // A full disk must not keep the user from reading.
      await endAbandonedRun(store, activeRuns, workspaceId, conversationId).catch(
        recordStorageFailure,
      )
      if (request.markRead)
        await this.#markRead(workspaceId, conversationId).catch(recordStorageFailure)
      // Has to come after both writes above; metadata read earlier would still show the old status
      // and read mark.
      const described = await store.describe(workspaceId, conversationId)
      if (!described) throw new ProductError('not-found', 'Conversation not found')
      const { metadata } = described
      const { events, startRun, endRun, totalRuns } = await store.readEventPage(
        workspaceId,
        conversationId,
        request,
      )
      // Runs count from 0, and `endRun` is one past the last run shown. Of 50 runs, a page with
      // `startRun` 20 and `endRun` 40 has both older and newer ones; with `endRun` 50 there is
      // nothing newer.
      return {
        runProfile: metadata.runProfile,
        summary: conversationListRow(described),
        importOrigin: metadata.importOrigin ?? null,
        // An event that an older or newer version wrote must not hide all others.
        events: events.filter(
          (event) => event.mode === 'interactive' && runEventSchema.safeParse(event).success,
        ),
        startRun,
        endRun,
        totalRuns,
        hasOlder: startRun > 0,
        hasNewer: endRun < totalRuns,
      }
    })
  }

  async #markRead(workspaceId: string, conversationId: string) {
    const { store } = this.#needs
    const described = await store.describe(workspaceId, conversationId)
    // Stays silent about a conversation that does not exist, because the caller describes it again
    // and reports that itself.
    if (!described) return
    const change = readStateUpdate(described.metadata, true, new Date().toISOString())
    await store.updateMetadata(workspaceId, conversationId, change)
  }

  /** Answers only once what has been said so far is stored. */
  async #list(workspaceId: string, filters: Filter[], signal: AbortSignal) {
    const { store, operations, activeRuns } = this.#needs
    await operations.waitForConversationOperations(workspaceId)
    // The wait takes no signal, so a query cancelled meanwhile stops here, before all descriptors
    // are read.
    signal.throwIfAborted()
    const all = await store.listDescriptors(workspaceId, signal)
    return all.filter(
      ({ metadata, statistics }) =>
        filters.every((passes) => passes(metadata)) &&
        // A crash before the first word has left nothing to show.
        (statistics.eventCount > 0 ||
          activeRuns.ofConversation(workspaceId, metadata.conversationId)),
    )
  }

  /**
   * Looks through messages only where the title does not match, which saves reading texts and
   * keeps each conversation from being found twice. Title matches come first in the result, but
   * that order does not last: the caller sorts.
   */
  async #search(candidates: ConversationDescriptor[], text: string, signal: AbortSignal) {
    const byTitle = new Set(candidates.filter((conversation) => hasTitle(conversation, text)))
    const others = candidates.filter((conversation) => !byTitle.has(conversation))
    const byMessage = await this.#texts.search(others, text, signal)
    signal.throwIfAborted()
    return [...byTitle, ...byMessage]
  }

  /**
   * Tries the title first, as the search does, so that a row names the reason it was found for.
   * Null means that the store finds no event with the text; the row is then shown without a match.
   */
  async #findMatch(conversation: ConversationDescriptor, text: string) {
    const { workspaceId, conversationId, title } = conversation.metadata
    if (hasTitle(conversation, text)) {
      return { field: 'title' as const, excerpt: conversationExcerpt(title, text), target: null }
    }
    const event = await this.#needs.store.findTextEvent(workspaceId, conversationId, text)
    if (!event) return null
    const { runId, sequence } = event
    const excerpt = messageExcerpt(event.text, text)
    return { field: 'message' as const, excerpt, target: { runId, sequence } }
  }
}

/**
 * The trash goes before the archive: a conversation with both times belongs to the trash alone. So
 * each conversation falls into exactly one scope.
 */
const scopeFilters: Record<ConversationListRequest['scope'], Filter> = {
  active: ({ trashedAt, archivedAt }) => trashedAt === null && archivedAt === null,
  archived: ({ trashedAt, archivedAt }) => trashedAt === null && archivedAt !== null,
  trash: ({ trashedAt }) => trashedAt !== null,
}

const pinnedFilters: Record<ConversationListRequest['pinned'], Filter> = {
  include: () => true,
  only: ({ pinnedAt }) => pinnedAt !== null,
  exclude: ({ pinnedAt }) => pinnedAt === null,
}

const readStateFilters: Record<ConversationListRequest['readState'], Filter> = {
  all: () => true,
  unread: isConversationUnread,
  attention: ({ attention }) => attention !== 'none',
}

/**
 * `7d` is read up to its first letter: 7 times 86,400,000 ms reaches back 604,800,000 ms. The
 * limit is fixed when the filter is made, so one query measures all conversations against the same
 * moment. A filter kept for later queries would fall behind the clock.
 */
function activeSince(lastActivity: LastActivityFilter): Filter {
  if (lastActivity === 'any') return () => true
  const earliest = Date.now() - Number.parseInt(lastActivity, 10) * dayMs
  return ({ updatedAt }) => Date.parse(updatedAt) >= earliest
}

/**
 * Expects `text` in lower case already; a capital in it would never match.
 */
function hasTitle({ metadata }: ConversationDescriptor, text: string) {
  return metadata.title.toLocaleLowerCase().includes(text)
}
