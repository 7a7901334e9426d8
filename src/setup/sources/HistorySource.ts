/*
 * Finds out which conversations of a collection belong to the user's choice, then imports them one
 * at a time. Adding stores the choice with an open discovery, which lists page after page and
 * moves a cursor stored beside the items until the last page clears it. The import goes through
 * the listed items and notes for each whether it is ready or failed. Both loops read the entry
 * again on each round, so a stop or an exclusion takes hold between two pages or two
 * conversations.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ImportCandidate } from '../../shared/records/conversationImports.ts'
import type { SetupHistorySelection } from '../../shared/records/setupSources.ts'
import type { SetupSelections } from './SetupSelections.ts'
import {
  historyCounts,
  newSourceEntry,
  type SetupHistoryItem,
  type SetupSourceEntry,
} from './SetupSourceEntry.ts'
import type { SourceNeeds } from './SourcePorts.ts'

/** After so many conversations, what was found in them may already be of use. */
const settlesAfter = 20
/** Writing the whole list for each conversation would take longer than bringing it in. */
const savesAfter = 100

/** The conversations that the user had with other assistants: finds out which, and brings them in. */
export class HistorySource {
  #needs: SourceNeeds
  #selections: SetupSelections
  /** Whether the work has to rest. */
  #isStopped: () => boolean

  constructor(needs: SourceNeeds, selections: SetupSelections, isStopped: () => boolean) {
    this.#needs = needs
    this.#selections = selections
    this.#isStopped = isStopped
  }

  /** Adds the chosen conversations of a collection, or changes what is chosen of it. */
  async add(selection: SetupHistorySelection) {
    const { workspaceId, conversations } = this.#needs
    const { sourceId, containerId } = selection
    const { items } = await conversations.catalog.listContainers(workspaceId, sourceId)
    const container = items.find((each) => each.containerId === containerId)
    if (!container) {
      throw new ProductError('not-found', 'This history collection is unavailable.')
    }
    const isIt = (entry: SetupSourceEntry) =>
      entry.kind === 'history' &&
      entry.status !== 'excluded' &&
      entry.providerId === sourceId &&
      entry.containerId === containerId
    const origin = { providerId: sourceId, containerId }
    const fresh = newSourceEntry({ kind: 'history', label: container.name, ...origin })
    const entries = await this.#selections.change((stored) => {
      // An entry of the same collection that isn't excluded is changed in place and keeps its id.
      // With everything chosen its items start empty and are listed anew; otherwise known ones
      // stay unless now excluded. Either way discovery begins at the first page.
      const known = stored.find(isIt) ?? fresh
      const excluded = new Set(selection.excluded)
      const chosen: SetupSourceEntry = {
        ...known,
        items: selection.all
          ? []
          : known.items.filter(({ externalId }) => !excluded.has(externalId)),
        status: 'selected',
        phase: 'Discovering selected conversations',
        problem: null,
        total: null,
        sourcePath: conversations.coordinator.selectedFile(sourceId) ?? known.sourcePath,
        discovery: { selection, cursor: null, pages: 0 },
      }
      return stored.includes(known)
        ? stored.map((entry) => (entry === known ? chosen : entry))
        : [...stored, chosen]
    })
    await this.discover(entries.find(isIt)!.id)
  }

  /** Lists what the user has chosen, page by page; it goes on where it was cut off. */
  async discover(id: string) {
    // Ends on a stop with the cursor still stored, or in the round after the last page, when no
    // discovery is left.
    while (!this.#isStopped()) {
      const entry = await this.#selections.find(id)
      if (!entry?.discovery || entry.status === 'excluded') return
      const { selection, cursor, pages } = entry.discovery
      const { sourceId, containerId } = selection
      await this.#reopenFile(entry)
      const page = await this.#needs.conversations.catalog.list(this.#needs.workspaceId, {
        sourceId,
        containerId,
        cursor,
        limit: 50,
        scope: 'all',
        text: '',
      })
      // A cursor that comes back unchanged would have the same page read forever. Null is left out
      // of the check, because a collection of one page both starts and ends with it.
      if (page.nextCursor !== null && page.nextCursor === cursor) {
        const message = 'History discovery stopped advancing. Refresh the collection.'
        throw new ProductError('conflict', message)
      }
      await this.#selections.patch(id, (stored) => {
        // A differing page count shows that the discovery was restarted. If a new choice has set
        // it from 3 back to 0, this page is dropped and the next round starts with the first one.
        if (stored.discovery?.pages !== pages) return {}
        const items = withListed(stored.items, page.items, selection)
        // The total stays null until the last page, since the counts so far cover only what was
        // listed.
        const isOver = page.nextCursor === null
        return {
          items,
          discovery: isOver ? null : { selection, cursor: page.nextCursor, pages: pages + 1 },
          ...historyCounts(items),
          ...(!isOver && { total: null }),
          phase: isOver ? 'Selected' : 'Discovering selected conversations',
        }
      })
    }
  }

  /** Brings in what is not there yet. Fails when a conversation did; the others are there then. */
  async import({ id }: SetupSourceEntry) {
    const { items } = (await this.#selections.find(id))!
    for (const { externalId, state } of items) {
      // Failed items are tried again, as only ready ones are passed over.
      if (state === 'ready') continue
      const entry = await this.#selections.find(id)
      if (this.#isStopped() || !entry || entry.status === 'excluded') break
      await this.#importOne(entry, externalId)
    }
    await this.#selections.save()
    const imported = await this.#selections.find(id)
    // After a stop, failed items don't make the call fail; they stay marked.
    if (!this.#isStopped() && imported?.items.some(({ state }) => state === 'failed'))
      throw new ProductError('conflict', 'Some conversations could not be imported.')
  }

  async #importOne(entry: SetupSourceEntry, externalId: string) {
    const { conversations, workspaceId, settled } = this.#needs
    const { providerId, containerId, id } = entry
    await this.#reopenFile(entry)
    const receipt = await conversations.coordinator.applyBatch(
      workspaceId,
      {
        sourceId: providerId!,
        containerId: containerId!,
        selections: [{ externalConversationId: externalId, lifecycle: 'preserve' }],
      },
      // The user may import something else meanwhile.
      { waits: true },
    )
    // One conversation was asked for, so the first item is its result. No item, no conversation id
    // or another operation counts as failed.
    const [result] = receipt.items
    const isHere = result?.conversationId && operationsOfSuccess.has(result.operation)
    const isCurrent = isHere && result.operation === 'current'
    const patched = await this.#selections.patch(
      id,
      (stored) => {
        const items = stored.items.map((item) =>
          item.externalId === externalId
            ? {
                ...item,
                state: isHere ? ('ready' as const) : ('failed' as const),
                retained: Boolean(isCurrent),
                conversationId: isHere ? result.conversationId : null,
                batchId: receipt.batchId,
              }
            : item,
        )
        return { ...historyCounts(items), items, phase: 'Importing conversations' }
      },
      // After a quit, the importer finds the last ones already there.
      { isWritten: false },
    )
    // Leaves out conversations that were there already and a completed count of 0, which would
    // pass both remainders below. At 20, 40 and 60 settled is called; at 100 the list is saved
    // first and settled follows.
    if (!isHere || isCurrent || !patched?.completed) return
    if (patched.completed % savesAfter === 0) await this.#selections.save()
    if (patched.completed % settlesAfter === 0) await settled()
  }

  /** The importer forgets an export file when the application ends. */
  async #reopenFile({ providerId, sourcePath }: SetupSourceEntry) {
    const { coordinator } = this.#needs.conversations
    // Selects the file again only when the importer holds another one, or none, for this provider.
    if (!providerId || !sourcePath || coordinator.selectedFile(providerId) === sourcePath) return
    await coordinator.selectFile(this.#needs.workspaceId, providerId, sourcePath)
  }
}

const operationsOfSuccess = new Set(['imported', 'updated', 'current'])

function withListed(
  known: SetupHistoryItem[],
  listed: ImportCandidate[],
  { all, selected, excluded }: SetupHistorySelection,
) {
  // Known items keep their place and state. With all chosen, b excluded and a known, a page of a,
  // b and c adds just c; an exclusion also wins over an id that is selected by name.
  const ids = new Set(known.map(({ externalId }) => externalId))
  const added = listed
    .filter(({ externalConversationId: id }) => {
      const isChosen = !excluded.includes(id) && (all || selected.includes(id))
      return isChosen && !ids.has(id)
    })
    .map(({ externalConversationId, importState, importedConversationId }): SetupHistoryItem => {
      // Current without a conversation id is treated as still to import.
      const isHere = importState === 'current' && importedConversationId !== null
      return {
        externalId: externalConversationId,
        conversationId: isHere ? importedConversationId : null,
        state: isHere ? 'ready' : 'pending',
        retained: isHere,
        batchId: null,
      }
    })
  return [...known, ...added]
}
