/*
 * Walks the chosen sources and turns each conversation, mail, memory and document they refer to
 * into a piece of evidence with a title, a text and, where known, a time. The walk is a lazy
 * generator over light references, and a text is loaded only when its reference is reached.
 * Paging, the revision and the lookup by id share this walk, and so its order and its rule for
 * duplicates. No result is kept between calls: each one starts the walk anew, and an offset is a
 * position in it.
 */
import { ifFound } from '../../shared/errors/ifFound.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { PictureEvidence } from '../../shared/records/workingPicture.ts'
import type { SetupSelections } from './SetupSelections.ts'
import type { SetupSourceEntry } from './SetupSourceEntry.ts'
import type { SourceNeeds } from './SourcePorts.ts'

interface SetupEvidenceReference {
  id: string
  /** Of the chosen source that it belongs to. */
  sourceId: string
  kind: 'conversation' | 'email' | 'memory' | 'document'
}

/** With the time at which it was written, where there is one. */
export interface DatedEvidence {
  item: PictureEvidence
  occurredAt: string | null
}

interface EvidencePage {
  items: DatedEvidence[]
  /**
   * Counts references walked, not items returned, and is null once the walk has reached its end.
   */
  nextOffset: number | null
  /** Everything up to there could be read. */
  isComplete: boolean
}

/**
 * Also limits how many segments of a document are read for its text.
 */
const itemsOfPage = 20
const referencesOfRead = 100
const longestText = 24_000

/** What the chosen sources have brought in, for finding priorities and tasks in it. */
export class SetupEvidence {
  #needs: SourceNeeds
  #selections: SetupSelections

  constructor(needs: SourceNeeds, selections: SetupSelections) {
    this.#needs = needs
    this.#selections = selections
  }

  /** Fails only when nothing at all can be read. */
  async page(offset = 0, limit = itemsOfPage): Promise<EvidencePage> {
    const items: DatedEvidence[] = []
    let failure: unknown
    let walked = 0
    for await (const reference of this.#references()) {
      if (walked++ < offset) continue
      // The limit is checked before reading, so this reference is left for the next page. With a
      // limit of 20 and 3 blank or deleted ones among the first 23, the 24th reference makes
      // `walked` 24 and `nextOffset` 23, which skips exactly those already walked.
      if (items.length === limit)
        return { items, nextOffset: walked - 1, isComplete: failure === undefined }
      try {
        const read = await this.#read(reference)
        if (read?.item.text.trim()) items.push(read)
      } catch (error) {
        // The first failure is kept and the walk goes on. A thrown null or undefined is replaced,
        // because `undefined` here means that nothing has failed.
        failure ??=
          error ?? new ProductError('internal', 'Saved source material could not be read.')
      }
    }
    if (items.length === 0 && failure !== undefined) throw failure
    return { items, nextOffset: null, isComplete: failure === undefined }
  }

  /** Another one whenever the first page may hold something else; null while that can't be said. */
  async revision() {
    const { items, isComplete } = await this.page()
    // Covers the items of the first page only, without their times: a changed time alone gives the
    // same hash.
    return isComplete ? sha256Hex(JSON.stringify(items.map(({ item }) => item))) : null
  }

  async resolve(id: string) {
    for await (const reference of this.#references()) {
      // Looks only among the chosen sources, so the id of anything else gives null even if it
      // exists. Unlike in `page`, a failed read is thrown.
      if (reference.id === id) return (await this.#read(reference))?.item ?? null
    }
    return null
  }

  async *#references(): AsyncGenerator<SetupEvidenceReference> {
    const known = new Set<string>()
    for (const entry of await this.#selections.read()) {
      if (!hasMaterial(entry)) continue
      for await (const reference of this.#referencesOf(entry)) {
        // Two sources may hold the same material. The first in the list keeps it, and its
        // `sourceId` goes with it.
        if (known.has(reference.id)) continue
        known.add(reference.id)
        yield reference
      }
    }
  }

  async *#referencesOf(entry: SetupSourceEntry): AsyncGenerator<SetupEvidenceReference> {
    const { id: sourceId, items, emailThreadId, inspectionId } = entry
    for (const { state, conversationId } of items) {
      if (state === 'ready' && conversationId)
        yield { id: conversationId, sourceId, kind: 'conversation' }
    }
    if (emailThreadId) yield { id: emailThreadId, sourceId, kind: 'email' }
    const imports = inspectionId && this.#needs.library()
    if (!imports) return
    // The next offset comes from each page, and null ends the loop. Pages are fetched as the
    // caller asks for more, so a walk that stops early leaves the rest unread.
    for (let offset: number | null = 0; offset !== null; ) {
      const page = await imports.evidenceReferencePage(inspectionId, referencesOfRead, offset)
      for (const reference of page.items) yield { ...reference, sourceId }
      offset = page.nextOffset
    }
  }

  /** Nothing for what is there no more: the user may have deleted it since. */
  #read(reference: SetupEvidenceReference) {
    return ifFound(this.#load(reference))
  }

  async #load({ id, sourceId, kind }: SetupEvidenceReference): Promise<DatedEvidence | null> {
    const dated = (
      { title, text, revision }: Pick<PictureEvidence, 'title' | 'text' | 'revision'>,
      occurredAt: string | null | undefined,
    ) => ({
      item: {
        id,
        sourceId,
        kind,
        revision,
        title: title.slice(0, 500),
        text: text.slice(0, longestText),
      },
      occurredAt: occurredAt ?? null,
    })
    switch (kind) {
      case 'email': {
        const item = await this.#needs.mail()?.read(id)
        // A mail is handed on as it was read, without the cuts that `dated` makes, and without a
        // time.
        return item ? { item, occurredAt: null } : null
      }
      case 'conversation': {
        const { store } = this.#needs.conversations
        const conversation = await store.load(this.#needs.workspaceId, id)
        if (!conversation) return null
        const { metadata, events } = conversation
        // Other events are left out of the text, and also of the time below, which is that of the
        // last message said.
        const said = events.filter((event) => event.type === 'user' || event.type === 'assistant')
        const text = said.map((event) => event.text).join('\n')
        return dated(
          { title: metadata.title, text, revision: metadata.updatedAt },
          said.at(-1)?.occurredAt,
        )
      }
      case 'memory': {
        const { title, markdown, revision, updatedAt, createdAt } =
          await this.#needs.memory.read(id)
        return dated({ title, text: markdown, revision }, updatedAt ?? createdAt)
      }
      case 'document': {
        const documents = this.#needs.documents()
        const detail = await documents?.read(id, 0, itemsOfPage)
        if (!detail) return null
        // What it says can be read also while its file is away.
        const writtenAt = await documents?.recordedAt?.(id).catch(() => null)
        const { displayName: title, revision } = detail.item
        const text = detail.segments.map((segment) => segment.text).join('\n')
        return dated({ title, text, revision }, writtenAt)
      }
    }
  }
}

/**
 * A source still being brought in counts with what it has so far, and one that needs attention
 * with what it got before it failed. Selected, queued and excluded ones give nothing.
 */
function hasMaterial({ status }: SetupSourceEntry) {
  return status === 'processing' || status === 'ready' || status === 'needs-attention'
}
