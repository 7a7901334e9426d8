/*
 * Keeps the browsing state of the import in one zustand store and changes it through a class that
 * calls the bridge. Data narrows from sources to collections, listed conversations, a selection
 * and one preview; opening or leaving a collection clears what belongs to it. Lists and previews
 * each have their own LatestQuestion, whose signal lets late answers be dropped, while answers
 * about collections are matched by source id. Errors end in one failure text instead of rejecting.
 * open() comes first, because the other reads rely on the source it finds.
 */
import { create } from 'zustand'
import type {
  ConversationImportSource,
  ImportCandidate,
  ImportCandidatePage,
  ImportContainer,
  ImportContainerList,
  ImportPreview,
  ImportPreviewResult,
  ImportScope,
} from '../../../../shared/records/conversationImports.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { LatestQuestion } from '../library/LatestQuestion.ts'
import { chooseDefaultImportSource } from './chooseDefaultImportSource.ts'
import { describeImportError } from './importTexts.ts'

/** Whoever types or chooses goes on in a moment. */
const restDelay = 180

interface ImportChoiceState {
  sources: ConversationImportSource[]
  sourceId: string | null
  /** The projects, folders or files of the source. */
  collections: ImportContainer[]
  /** What is read of the source now. */
  reading: 'collections' | 'refresh' | 'export' | null
  /** The open collection. */
  collectionId: string | null
  /**
   * Carries over to the next collection that is opened, unlike the search.
   */
  scope: ImportScope
  search: string
  /**
   * True from the first keystroke on, so it also covers the rest before the request is sent.
   */
  isListing: boolean
  /** The latest page of the open collection. */
  page: ImportCandidatePage | null
  /** Its conversations, as far as they are loaded. */
  candidates: ImportCandidate[]
  /**
   * External ids. Each change puts a new set in place, since subscribers compare by identity.
   */
  selection: ReadonlySet<string>
  /** The conversation that is previewed. */
  focusedId: string | null
  preview: ImportPreview | null
  isPreviewing: boolean
  link: string
  isResolving: boolean
  /** The conversation that the link leads to. */
  shared: ImportPreviewResult | null
  /**
   * Shared by sources, lists, previews and links, so a new error replaces the one before.
   */
  failure: string | null
}

/**
 * Resets all that belongs to an open collection in one step. The array and the set are shared
 * between resets, so they must be replaced and never altered in place.
 */
const noConversations = {
  page: null,
  candidates: [],
  selection: new Set<string>(),
  focusedId: null,
  preview: null,
  isPreviewing: false,
}

/** What other assistants' conversations there are, and which of them the user has chosen. */
export class ImportChoice {
  /**
   * Serves components as a hook and the methods as a store. Reading starts as 'collections' so
   * that the first render shows loading and not a missing source.
   */
  readonly use = create<ImportChoiceState>()(() => ({
    ...noConversations,
    sources: [],
    sourceId: null,
    collections: [],
    reading: 'collections',
    collectionId: null,
    scope: 'recent',
    search: '',
    isListing: false,
    link: '',
    isResolving: false,
    shared: null,
    failure: null,
  }))
  /**
   * Two separate questions, so that focusing a conversation does not cancel a list that is under
   * way.
   */
  readonly #list = new LatestQuestion()
  readonly #preview = new LatestQuestion()
  #nextList: ReturnType<typeof setTimeout> | undefined

  async open() {
    await this.#read('collections', async () => {
      const sources = await BridgeClient.conversationImportSources()
      const sourceId = chooseDefaultImportSource(sources)
      // Stored before the collections are asked for: the picker can show the sources already, and
      // #take needs them to place its answer.
      this.use.setState({ sources, sourceId })
      return sourceId === null ? null : BridgeClient.conversationImportContainers(sourceId)
    })
  }

  async chooseSource(sourceId: string) {
    if (sourceId === this.use.getState().sourceId) return
    // Emptied at once, or the former source's collections would stand under the new one until the
    // answer comes.
    this.use.setState({ sourceId, collections: [] })
    await this.#read('collections', () => BridgeClient.conversationImportContainers(sourceId))
  }

  /** Asks the user for the file that the source reads. */
  async chooseExport() {
    const isOwn = this.use.getState().sourceId === 'tav-export'
    // Cleared here because #read clears the failure only when it receives a list, and choosing a
    // file may yield none.
    this.use.setState({ failure: null })
    await this.#read('export', async () => {
      const list = await (isOwn
        ? BridgeClient.chooseTavConversationExport()
        : BridgeClient.chooseConversationImportExport())
      // Somebody who brings a whole file means all that is in it.
      if (list) this.use.setState({ scope: 'all' })
      return list
    })
  }

  async refresh() {
    const { sourceId } = this.use.getState()
    // No source means that the opening found none or failed, so all of it is tried again.
    if (sourceId === null) return this.open()
    await this.#read('refresh', () => BridgeClient.refreshConversationImports(sourceId))
    // Starts over at the first page, which also empties the selection.
    if (this.use.getState().collectionId) await this.#loadList()
  }

  openCollection(collectionId: string) {
    this.use.setState({ ...noConversations, collectionId, search: '' })
    void this.#loadList()
  }

  /** Goes back to the collections. The link stays, for it may only need a correction. */
  showCollections() {
    // A waiting timer or a late answer would otherwise fill the state again after the collection
    // is closed.
    clearTimeout(this.#nextList)
    this.#list.cancel()
    this.#preview.cancel()
    const closed = { collectionId: null, shared: null, isListing: false, failure: null }
    this.use.setState({ ...noConversations, ...closed })
  }

  search(search: string) {
    this.use.setState({ search })
    this.#listAfterRest()
  }

  showScope(scope: ImportScope) {
    this.use.setState({ scope })
    this.#listAfterRest()
  }

  async loadMore() {
    const { page, isListing } = this.use.getState()
    // The listing flag is also set while a new search rests, so no page of the old search is
    // requested in between.
    if (page?.nextCursor && !isListing) await this.#loadList(page.nextCursor)
  }

  select(conversationId: string, isSelected: boolean) {
    const selection = new Set(this.use.getState().selection)
    if (isSelected) selection.add(conversationId)
    else selection.delete(conversationId)
    this.use.setState({ selection })
  }

  selectAll(areSelected: boolean) {
    const { candidates } = this.use.getState()
    // Covers the loaded rows only: with 50 of 120 loaded, these 50 are selected.
    const ids = areSelected ? candidates.map((one) => one.externalConversationId) : []
    this.use.setState({ selection: new Set(ids) })
  }

  async focus(focusedId: string) {
    if (focusedId === this.use.getState().focusedId) return
    // The old preview goes at once, so that it does not stand beside the newly focused row.
    this.use.setState({ focusedId, preview: null, isPreviewing: true })
    await this.#loadPreview()
  }

  writeLink(link: string) {
    this.use.setState({ link })
  }

  async resolveLink() {
    const { link, isResolving } = this.use.getState()
    if (isResolving) return
    this.use.setState({ isResolving: true, failure: null })
    await this.#try(async () => {
      const locator = { kind: 'shared-link' as const, value: link.trim() }
      const shared = await BridgeClient.resolveConversationImportLocator(locator)
      // Only a success closes the collection; after a failure the view stays and the link can be
      // corrected.
      this.use.setState({ ...noConversations, collectionId: null, shared })
    })
    this.use.setState({ isResolving: false })
  }

  /** After an import or its undo, other conversations count as imported. */
  async readAgain() {
    const { sourceId, collectionId, shared } = this.use.getState()
    // Each of these reads catches its own errors, so one failure does not keep the others from
    // finishing. The focused preview is not cleared first and stays visible until its successor
    // arrives.
    const updates: Promise<unknown>[] = []
    if (shared) updates.push(this.#readSharedAgain(shared))
    if (collectionId) updates.push(this.#loadList(), this.#loadPreview())
    if (sourceId) {
      // Goes around #read, so the reading mark stays unset and no loading panel replaces the grid.
      const read = async () => this.#take(await BridgeClient.conversationImportContainers(sourceId))
      updates.push(this.#try(read))
    }
    await Promise.all(updates)
  }

  #fail(error: unknown) {
    this.use.setState({ failure: describeImportError(error) })
  }

  clearFailure() {
    this.use.setState({ failure: null })
  }

  async #read(
    reading: ImportChoiceState['reading'],
    ask: () => Promise<ImportContainerList | null>,
  ) {
    this.use.setState({ reading })
    await this.#try(async () => {
      const list = await ask()
      if (!list) return
      this.#take(list)
      this.use.setState({ failure: null })
    })
    // Reached after a failure too, because #try does not throw.
    this.use.setState({ reading: null })
  }

  #take({ source, items }: ImportContainerList) {
    // Looks at the state when the answer arrives. If source A answers after a switch to B, A's
    // entry is updated and B's collections stay.
    this.use.setState(({ sources, sourceId, collections }) => ({
      sources: sources.map((known) => (known.sourceId === source.sourceId ? source : known)),
      // The user may look at another source by now.
      collections: sourceId === source.sourceId ? items : collections,
    }))
  }

  #listAfterRest() {
    clearTimeout(this.#nextList)
    // Until then, nothing is added to the list before.
    this.#list.cancel()
    this.use.setState({ isListing: true })
    // Three keystrokes less than 180 ms apart lead to one request, with the last text, since
    // #loadList reads the search only when it runs.
    this.#nextList = setTimeout(() => this.#loadList(), restDelay)
  }

  /** Only the latest list counts: a slow one would come under the name of another collection. */
  async #loadList(cursor: string | null = null) {
    clearTimeout(this.#nextList)
    const signal = this.#list.ask()
    const { sourceId, collectionId, scope, search } = this.use.getState()
    if (sourceId === null || collectionId === null) return
    this.use.setState({ isListing: true })
    await this.#try(async () => {
      const page = await BridgeClient.listConversationImports({
        sourceId,
        containerId: collectionId,
        scope,
        text: search,
        cursor,
      })
      if (signal.aborted) return
      // With a cursor the page is appended and the selection kept: 50 rows and 50 more make 100.
      // Without one, both are replaced, so no hidden conversation stays selected.
      this.use.setState(({ candidates }) => ({
        page,
        failure: null,
        ...(cursor
          ? { candidates: [...candidates, ...page.items] }
          : { candidates: page.items, selection: new Set() }),
      }))
    }, signal)
    // A replaced request must leave the flag alone, since by then it belongs to a newer one or has
    // been reset.
    if (!signal.aborted) this.use.setState({ isListing: false })
  }

  async #loadPreview() {
    const signal = this.#preview.ask()
    const { sourceId, focusedId } = this.use.getState()
    if (sourceId === null || focusedId === null) return
    await this.#try(async () => {
      const preview = await BridgeClient.previewConversationImport(sourceId, focusedId)
      if (!signal.aborted) this.use.setState({ preview })
    }, signal)
    if (!signal.aborted) this.use.setState({ isPreviewing: false })
  }

  async #readSharedAgain(shared: ImportPreviewResult) {
    const { sourceId, externalConversationId } = shared.preview.candidate
    await this.#try(async () => {
      const preview = await BridgeClient.previewConversationImport(sourceId, externalConversationId)
      // Compared by identity: if the user has left or opened another link meanwhile, the answer is
      // dropped.
      if (this.use.getState().shared === shared)
        this.use.setState({ shared: { ...shared, preview } })
    })
  }

  /** @param signal Of a question that another may have replaced. */
  async #try(work: () => Promise<unknown>, signal?: AbortSignal) {
    try {
      await work()
    } catch (error) {
      // An outdated question fails silently, so its error does not appear over the newer view.
      // Without a signal the error is always reported.
      if (!signal?.aborted) this.#fail(error)
    }
  }
}
