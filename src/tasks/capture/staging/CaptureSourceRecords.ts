/*
 * Stores a mail or calendar inventory as a series of bounded records and rebuilds it from them. On
 * the way in, the inventory becomes facts and each fact one or more parts of text. On the way out,
 * the parts are joined, checked and given in order to a builder that grows the inventory. Both
 * directions number the facts alike and hash the number into the ids, so the store has to return
 * records in the order they were written. Whatever is out of place raises
 * SourceRecordsUnverifiedError instead of giving a partial inventory.
 */
import * as z from 'zod'
import { parseJson } from '../../../shared/parseJson.ts'
import { countSchema, hexDigestSchema } from '../../../shared/records/scalars.ts'
import type { SourceAccess } from '../../../shared/records/sources.ts'
import { jsonDigest } from './jsonDigest.ts'
import {
  type SourceRecord,
  type SourceRecordSnapshotStore,
  SourceRecordsUnverifiedError,
} from './SourceRecordSnapshotStore.ts'
import {
  type CalendarCaptureProgress,
  factsOf,
  identityOfFact,
  type MailCaptureProgress,
  type SourceFact,
  type SourceInventory,
  sourceFactSchema,
} from './sourceInventory.ts'

type Resource = SourceAccess['resource']
type InventoryOf<Kind> = Kind extends 'mail' ? MailCaptureProgress : CalendarCaptureProgress

/**
 * Counted in UTF-16 units of the fact's JSON, as length and slice count them, not in bytes.
 */
const longestPart = 65_536

const partSchema = z.strictObject({
  fact: hexDigestSchema,
  part: countSchema,
  last: z.boolean(),
  text: z.string().max(longestPart),
})

/** Keeps what was read of a mailbox or a calendar between the turns of a work. */
export class CaptureSourceRecords {
  #snapshots: SourceRecordSnapshotStore

  constructor(snapshots: SourceRecordSnapshotStore) {
    this.#snapshots = snapshots
  }

  save(key: string, inventory: SourceInventory) {
    const { resource } = inventory.access
    // Reading compares this as a string, so the fields and their order must be the same in both
    // places.
    const metadata = JSON.stringify({ kind: 'capture-source-records-1', resource })
    return this.#snapshots.replace({ key, metadata, records: recordsOf(inventory) })
  }

  /** Nothing when there is none. */
  async read<Kind extends Resource>(
    key: string,
    resource: Kind,
  ): Promise<InventoryOf<Kind> | undefined> {
    const head = await this.#snapshots.read(key)
    if (!head) return undefined
    // Refuses a snapshot of the other resource before any record is read. The choice of builder
    // and the cast at the end rest on this.
    if (head.metadata !== JSON.stringify({ kind: 'capture-source-records-1', resource }))
      throw new SourceRecordsUnverifiedError()
    const builder = resource === 'mail' ? new MailBuilder() : new CalendarBuilder()
    for await (const fact of joinFacts(this.#snapshots.records(head.reference))) builder.add(fact)
    return builder.inventory as InventoryOf<Kind>
  }
}

function* recordsOf(inventory: SourceInventory): Generator<SourceRecord> {
  let sequence = 0
  for (const value of factsOf(inventory)) {
    // The position is part of the id, so equal facts at different places still get different ids.
    const fact = factId(sequence++, value)
    const text = JSON.stringify(value)
    // A text of 150,000 units gives three parts: 0 to 65,536, then to 131,072, then the rest. Only
    // the third is marked last, as its end of 196,608 reaches past the text.
    for (let part = 0; part * longestPart < text.length; part++) {
      const end = (part + 1) * longestPart
      yield {
        id: jsonDigest([fact, part]),
        value: JSON.stringify({
          fact,
          part,
          last: end >= text.length,
          text: text.slice(part * longestPart, end),
        }),
      }
    }
  }
}

async function* joinFacts(records: AsyncIterable<SourceRecord>): AsyncGenerator<SourceFact> {
  let sequence = 0
  let texts: string[] = []
  let current: string | undefined
  for await (const { id, value } of records) {
    const part = partSchema.safeParse(parseJson(value)).data
    // A part must carry the next number, belong to the fact already begun and have the id that
    // follows from both. After two parts of a fact, only its part 2 passes. A value that does not
    // fit the schema leaves part undefined and fails the first test.
    const isNext =
      part?.part === texts.length &&
      (current === undefined || part.fact === current) &&
      id === jsonDigest([part.fact, part.part])
    if (!isNext) throw new SourceRecordsUnverifiedError()
    texts.push(part.text)
    current = part.fact
    if (!part.last) continue
    // Only the joined text is JSON again; a single part may break off in the middle of a value.
    const written = parseJson(texts.join(''))
    const fact = sourceFactSchema.safeParse(written).data
    // Of the text as it is: the schema brings the fields into an order of its own.
    if (!fact || factId(sequence++, written as SourceFact) !== current)
      throw new SourceRecordsUnverifiedError()
    yield fact
    texts = []
    current = undefined
  }
  // The records ended inside a fact, before its last part came.
  if (texts.length > 0) throw new SourceRecordsUnverifiedError()
}

function factId(sequence: number, fact: SourceFact) {
  return jsonDigest([sequence, identityOfFact(fact)])
}

class MailBuilder {
  #inventory: MailCaptureProgress | undefined
  /** The ids of the messages, by thread. */
  #messages = new Map<string, Set<string>>()

  add(fact: SourceFact) {
    const inventory = this.#inventory
    if (!inventory) {
      if (fact.kind !== 'capture-mail-records-1') throw new SourceRecordsUnverifiedError()
      // The header comes first and only once. Its lists start empty because their entries arrive
      // as facts of their own.
      this.#inventory = { ...fact.value, threads: [], readMessageIds: [], pending: [] }
      return
    }
    switch (fact.kind) {
      case 'thread': {
        const { threadId } = fact.value
        // A thread is opened once; a second opening would split its messages over two entries.
        if (this.#messages.has(threadId)) throw new SourceRecordsUnverifiedError()
        this.#messages.set(threadId, new Set())
        inventory.threads.push({ ...fact.value, messages: [] })
        return
      }
      case 'message': {
        const known = this.#messages.get(fact.threadId)
        const thread = inventory.threads.at(-1)
        const { messageId } = fact.value
        // Only the thread opened last takes messages, so they must come before the next thread. A
        // message id may occur once within its thread.
        if (!known || thread?.threadId !== fact.threadId || known.has(messageId))
          throw new SourceRecordsUnverifiedError()
        known.add(messageId)
        thread.messages.push(fact.value)
        return
      }
      case 'read':
        inventory.readMessageIds.push(fact.value)
        return
      case 'pending':
        inventory.pending.push(fact.value)
        return
      // Also catches a second header and the facts of a calendar.
      default:
        throw new SourceRecordsUnverifiedError()
    }
  }

  get inventory() {
    // A thread that is still empty at the end means that its messages never came. An inventory
    // without threads passes.
    const isWhole = this.#inventory?.threads.every(({ messages }) => messages.length > 0)
    if (!this.#inventory || !isWhole) throw new SourceRecordsUnverifiedError()
    return this.#inventory
  }
}

class CalendarBuilder {
  #inventory: CalendarCaptureProgress | undefined

  add(fact: SourceFact) {
    const inventory = this.#inventory
    if (!inventory) {
      if (fact.kind !== 'capture-calendar-records-1') throw new SourceRecordsUnverifiedError()
      const { progress } = fact.value
      // The lists inside progress are emptied like the outer one, to be filled by their own facts.
      // Where there is no progress, none is made up.
      this.#inventory = {
        ...fact.value,
        events: [],
        progress: progress && { ...progress, events: [], cancelled: [] },
      }
      return
    }
    // Scan events and cancellations have a place only if the header brought progress; otherwise
    // they are refused, like any kind not named here.
    if (fact.kind === 'event') inventory.events.push(fact.value)
    else if (fact.kind === 'scan-event' && inventory.progress)
      inventory.progress.events.push(fact.value)
    else if (fact.kind === 'cancelled' && inventory.progress)
      inventory.progress.cancelled.push(fact.value)
    else throw new SourceRecordsUnverifiedError()
  }

  get inventory() {
    // Without a single fact there was no header either, and so no inventory to give.
    if (!this.#inventory) throw new SourceRecordsUnverifiedError()
    return this.#inventory
  }
}
