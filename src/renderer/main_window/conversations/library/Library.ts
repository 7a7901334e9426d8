/*
 * Keeps the lists of conversations in one zustand store, together with the scope, search,
 * preferences and selection that shape them. A choice changes the store at once and starts a timer
 * that later choices restart; when it runs out, `reload` asks the bridge with what the store then
 * holds. The rail's list and the full one have a question each, and an answer overtaken by a newer
 * question is dropped. `follow` ties this to the app store and the transcript until the function
 * it returns is called. `#try` and `#read` turn errors into separate fields of the state.
 */
import { create } from 'zustand'
import { isEndOfRun } from '../../../../shared/conversations/isEndOfRun.ts'
import type { ConversationLibraryPreferences } from '../../../../shared/records/conversationArrangement.ts'
import type {
  ConversationListPage,
  ConversationListScope,
  ConversationSummary,
} from '../../../../shared/records/conversations.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'
import type { Transcript } from '../transcript/Transcript.ts'
import { LatestQuestion } from './LatestQuestion.ts'

/** Whoever types or chooses goes on in a moment. */
const restDelay = 180
/**
 * In milliseconds, like the delay above. It applies after the end of an interactive run.
 */
const runEndDelay = 250

interface LibraryState {
  scope: ConversationListScope
  /** Searches titles and messages. */
  search: string
  preferences: ConversationLibraryPreferences
  /** What the rail shows. */
  recent: ConversationSummary[]
  /** All conversations are shown in place of the open one. */
  isBrowsing: boolean
  /** As far as they are loaded. */
  all: ConversationListPage
  /**
   * Concerns `all` alone. The rail's list loads without a sign of it.
   */
  isLoading: boolean
  /** Chosen to be archived or restored together. */
  selection: ReadonlySet<string>
  /** The conversation that an action changes now. */
  changing: string | null
  /** Why an action failed. */
  failure: string | null
  /** Why the lists could not be read. */
  readFailure: string | null
}

export const defaultPreferences: ConversationLibraryPreferences = {
  lastActivity: 'any',
  groupBy: 'date',
  sort: 'recent',
  readState: 'all',
}

/**
 * Sorting and grouping do not count, as they hide nothing, and the scope is not a filter either.
 */
export const isFiltered = ({ search, preferences }: LibraryState) =>
  search.trim() !== '' || preferences.lastActivity !== 'any' || preferences.readState !== 'all'

/**
 * Compares the preferences as JSON text, so they are equal only with the same keys in the same
 * order.
 */
export const isDefaultView = ({ scope, preferences }: LibraryState) =>
  scope === 'active' && JSON.stringify(preferences) === JSON.stringify(defaultPreferences)

/**
 * Also the starting point of a load from the first page, as it has no cursor.
 */
const noConversations: ConversationListPage = { items: [], total: 0, nextCursor: null }

/** The lists of conversations, and what is done with their entries. */
export class Library {
  readonly use = create<LibraryState>()(() => ({
    scope: 'active',
    search: '',
    preferences: defaultPreferences,
    recent: [],
    isBrowsing: false,
    all: noConversations,
    isLoading: false,
    selection: new Set(),
    changing: null,
    failure: null,
    readFailure: null,
  }))
  readonly #transcript: Transcript
  /**
   * Two separate questions, so that loading one list does not end the loading of the other.
   */
  readonly #recentQuestion = new LatestQuestion()
  readonly #allQuestion = new LatestQuestion()
  /**
   * One timer for all reasons to load: a burst of changes ends in one load, after the last of
   * them.
   */
  #nextLoad: ReturnType<typeof setTimeout> | undefined
  /** What the loaded rows of `all` are the answer to. */
  #allQuery = ''
  /** Until the stored preferences are known, what the user has chosen instead. */
  #chosen: Partial<ConversationLibraryPreferences> = {}
  /**
   * Shared by all who need the preferences, so that they are requested once. It is unset again
   * after a failure.
   */
  #stored: Promise<void> | undefined

  constructor(transcript: Transcript) {
    this.#transcript = transcript
  }

  /**
   * The selection is dropped because it belongs to the rows of the list that is being left, and an
   * action on it would reach conversations no longer in view.
   */
  show(scope: ConversationListScope, search = '') {
    this.use.setState({ scope, search, selection: new Set() })
    this.#loadAfter(restDelay)
  }

  /** Shows the conversations that can go on, without a search. */
  showActive() {
    const { scope, search, isBrowsing } = this.use.getState()
    if (isBrowsing) this.use.setState({ isBrowsing: false })
    // With the active scope and no search there is nothing to change, so the selection stays and
    // no load starts.
    if (scope !== 'active' || search) this.show('active')
  }

  search(search: string) {
    this.use.setState({ search, selection: new Set() })
    this.#loadAfter(restDelay)
  }

  async arrange(change: Partial<ConversationLibraryPreferences>) {
    // Noted before anything is awaited. If the stored preferences arrive later with sort 'title'
    // and groupBy 'none' while the user has chosen 'oldest', the merge keeps 'oldest' and takes
    // over 'none'.
    Object.assign(this.#chosen, change)
    this.use.setState(({ preferences }) => ({ preferences: { ...preferences, ...change } }))
    this.#loadAfter(restDelay)
    await this.#try(async () => {
      // All of them are saved together, also those that were never changed here.
      await this.#readPreferences()
      // Read after the wait, so it holds the stored values and also choices made in the meantime.
      // If the stored ones can't be read, this is not reached, and nothing is saved over them.
      const { preferences } = this.use.getState()
      await BridgeClient.updateSettings({ conversationLibraryPreferences: preferences })
    })
  }

  browse() {
    this.use.setState({ isBrowsing: true })
    void this.#loadAll()
  }

  /** Goes back to the conversation. Its scope says whether it can be continued. */
  stopBrowsing() {
    if (!this.use.getState().isBrowsing) return
    this.use.setState({ isBrowsing: false, selection: new Set() })
    // While browsing, the scope may have become that of another list, so it is set back to that of
    // the open conversation. Without one it becomes active.
    this.#showScopeOf(this.#transcript.use.getState().page?.summary)
  }

  select(conversationId: string, isSelected: boolean) {
    // A copy, because subscribers are told of a change by a new reference. Adding to the old set
    // would leave them as they are.
    const selection = new Set(this.use.getState().selection)
    if (isSelected) selection.add(conversationId)
    else selection.delete(conversationId)
    this.use.setState({ selection })
  }

  clearSelection() {
    this.use.setState({ selection: new Set() })
  }

  async loadMore() {
    const { all, isLoading } = this.use.getState()
    // Asks for one row more than there are: with 50 loaded it wants 51, which the next page
    // fulfils if it holds a row. A load under way is left alone, as a new question would end it.
    if (all.nextCursor && !isLoading) await this.#loadAll(all, all.items.length + 1)
  }

  /** Changes an entry of the lists, one at a time. */
  async change(conversationId: string, request: () => Promise<unknown>) {
    // A second change is refused and not queued. Its request is never sent, and the caller gets
    // false, the same as for a failure.
    if (this.use.getState().changing) return false
    this.use.setState({ changing: conversationId, failure: null })
    const isDone = await this.#try(request)
    this.use.setState({ changing: null })
    // Also after a failure, since the entry may have been changed elsewhere. The entry is released
    // before the lists are read, so the next action need not wait for them.
    await this.reload()
    return isDone
  }

  /** Moves a conversation to another scope. The page doesn't stay with one that is gone. */
  async move(conversationId: string, request: () => Promise<unknown>) {
    // After a failed or refused change the conversation is still where it was, so the page stays
    // with it.
    if (!(await this.change(conversationId, request))) return
    if (this.#transcript.use.getState().conversationId === conversationId)
      this.#transcript.openNew()
  }

  /** Moves all that are chosen. Those that can't go stay chosen. */
  async moveSelection(request: (conversationId: string) => Promise<unknown>) {
    // The requests run side by side. `#try` catches the error of each, so one failure does not
    // stop the others.
    await Promise.all(
      [...this.use.getState().selection].map(async (conversationId) => {
        if (!(await this.#try(() => request(conversationId)))) return
        // Takes out this id from the selection as it is now, so requests that finish in any order
        // do not undo each other's removals.
        this.select(conversationId, false)
        if (this.#transcript.use.getState().conversationId === conversationId)
          this.#transcript.openNew()
      }),
    )
    await this.reload()
  }

  async emptyTrash() {
    // Not wrapped in `#try`: an error goes to the caller and not into `failure`, and the steps
    // below are skipped.
    await BridgeClient.emptyConversationTrash()
    if (this.#transcript.use.getState().page?.summary.trashedAt) this.#transcript.openNew()
    await this.reload()
  }

  dismissFailure() {
    this.use.setState({ failure: null })
  }

  async reload() {
    // This load covers whatever the waiting one was for.
    clearTimeout(this.#nextLoad)
    const { isBrowsing } = this.use.getState()
    // The full list is read only while it is shown. Otherwise `false` stands in its place, which
    // `Promise.all` takes as already settled.
    await Promise.all([this.#loadRecent(), isBrowsing && this.#loadAll()])
  }

  /**
   * Starts the first load without waiting for the stored preferences. These start another one when
   * they arrive, so the lists may first appear with the defaults.
   */
  follow() {
    void this.#try(() => this.#readPreferences())
    void this.reload()
    const ends = [
      useAppStore.subscribe((now, before) => {
        if (now.conversationLibraryRevision !== before.conversationLibraryRevision)
          this.#loadAfter(restDelay)
        // A new run can bring a conversation to the list or move it up. The end of a run is
        // handled by its event below.
        if (now.activeConversationRuns.length > before.activeConversationRuns.length)
          this.#loadAfter(restDelay)
        // The same array means that this update was about something else, so an old final event
        // does not start a load again.
        const event = now.runEvents === before.runEvents ? undefined : now.runEvents.at(-1)
        if (event?.mode === 'interactive' && isEndOfRun(event)) this.#loadAfter(runEndDelay)
      }),
      this.#transcript.use.subscribe(({ stage, page }, before) => {
        if (stage === 'opening') this.use.setState({ isBrowsing: false, selection: new Set() })
        // Only on the step from opening to open. Later updates of the same page must not undo a
        // scope that the user has chosen since.
        if (stage === 'open' && before.stage === 'opening') this.#showScopeOf(page?.summary)
        if (page && page.summary !== before.page?.summary) this.#replace(page.summary)
      }),
      () => clearTimeout(this.#nextLoad),
      () => this.#recentQuestion.cancel(),
      () => this.#allQuestion.cancel(),
    ]
    return () => {
      for (const end of ends) end()
    }
  }

  #showScopeOf(summary: ConversationSummary | undefined) {
    // Trash goes first, so a conversation that was archived and then trashed counts as trash.
    // Without a summary the scope is active.
    const scope = summary?.trashedAt ? 'trash' : summary?.archivedAt ? 'archived' : 'active'
    if (scope !== this.use.getState().scope) this.show(scope)
  }

  #loadAfter(delay: number) {
    clearTimeout(this.#nextLoad)
    this.#nextLoad = setTimeout(() => this.reload(), delay)
  }

  async #loadRecent() {
    const signal = this.#recentQuestion.ask()
    const { scope, search, preferences } = this.use.getState()
    const { lastActivity, sort, readState } = preferences
    await this.#read(signal, async () => {
      // The sidebar request has no place for a scope or a text, so these cases use the general
      // list. Just its first page is taken, as the rail has no way to load more.
      if (scope !== 'active' || search.trim()) {
        const { items } = await BridgeClient.listConversations(this.#query(), signal)
        return { recent: items }
      }
      const arrangement = { lastActivity, sort, readState }
      const { pinned, recent } = await BridgeClient.conversationSidebar(arrangement, signal)
      // The pinned ones come first, whatever the order of the rest.
      return { recent: [...pinned, ...recent] }
    })
  }

  /**
   * @param known Where to go on.
   * @param rows How many there must be: whoever has scrolled down must not lose what is there.
   */
  async #loadAll(known = noConversations, rows = 0) {
    const signal = this.#allQuestion.ask()
    const query = this.#query()
    // The same query means a refresh: it loads at least as many rows as are there. A new query
    // starts over with 1 wanted row, that is, one page.
    const isSame = JSON.stringify(query) === this.#allQuery
    const wanted = rows || (isSame ? this.use.getState().all.items.length : 1)
    this.use.setState({ isLoading: true })
    await this.#read(signal, async () => {
      // Pages are collected here and reach the store together, so a refresh does not shorten the
      // list for a moment. With 120 rows there and pages of 50, it asks three times and ends with
      // up to 150.
      let all = known
      do {
        const page = await BridgeClient.listConversations(
          { ...query, cursor: all.nextCursor },
          signal,
        )
        // The total and the cursor come from the latest page, while the rows add up.
        all = { ...page, items: [...all.items, ...page.items] }
      } while (all.nextCursor && all.items.length < wanted && !signal.aborted)
      if (!signal.aborted) this.#allQuery = JSON.stringify(query)
      return { all }
    })
    // A load ended by a newer one leaves the flag alone, since that one is still going on.
    if (!signal.aborted) this.use.setState({ isLoading: false })
  }

  #query() {
    const { scope, search, preferences } = this.use.getState()
    const { lastActivity, sort, readState } = preferences
    return { scope, text: search, lastActivity, sort, readState }
  }

  /**
   * The signal is checked again after the wait, because it may have been aborted by then. Neither
   * a late answer nor the error of an aborted request may touch the state of the newer question.
   */
  async #read(signal: AbortSignal, ask: () => Promise<Partial<LibraryState>>) {
    try {
      const answer = await ask()
      if (!signal.aborted) this.use.setState({ ...answer, readFailure: null })
    } catch (error) {
      if (!signal.aborted) this.use.setState({ readFailure: describeBridgeError(error) })
    }
  }

  /**
   * Never rejects: callers learn of a failure by the false it returns, and the user by `failure`.
   */
  async #try(request: () => Promise<unknown>) {
    try {
      await request()
      return true
    } catch (error) {
      this.use.setState({ failure: describeBridgeError(error) })
      return false
    }
  }

  /** The open conversation has been read, or got its title. */
  #replace(summary: ConversationSummary) {
    // The summary from the transcript is newer, but the match belongs to the search of this list,
    // so it is carried over from the old row.
    const replaceIn = (items: ConversationSummary[]) =>
      items.map((item) =>
        item.conversationId === summary.conversationId
          ? { ...summary, searchMatch: item.searchMatch }
          : item,
      )
    this.use.setState(({ recent, all }) => ({
      recent: replaceIn(recent),
      all: { ...all, items: replaceIn(all.items) },
    }))
  }

  #readPreferences() {
    this.#stored ??= BridgeClient.settings().then(
      ({ conversationLibraryPreferences: stored }) => {
        this.use.setState({ preferences: { ...stored, ...this.#chosen } })
        // Lists loaded until now may have used the defaults, so they are read again. The timer
        // takes the place of one already waiting.
        this.#loadAfter(0)
      },
      (error) => {
        // Forgotten, so that the next call asks again. The error is thrown on for the callers that
        // share this promise, which report it through `#try`.
        this.#stored = undefined
        throw error
      },
    )
    return this.#stored
  }
}
