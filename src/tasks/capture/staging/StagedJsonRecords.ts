/*
 * Turns each value into JSON text, cuts that into numbered parts and keeps them as the records of
 * one snapshot. Reading takes the parts in order, joins them up to the one marked last and parses
 * the result, so they must come back in the order in which they were written. Any gap, surplus or
 * count that differs from the metadata makes the whole list unverified.
 */
import * as z from 'zod'
import { parseJson } from '../../../shared/parseJson.ts'
import { countSchema } from '../../../shared/records/scalars.ts'
import type { CooperativeSerializer } from './CooperativeSerializer.ts'
import { jsonDigest } from './jsonDigest.ts'
import {
  type SourceRecord,
  type SourceRecordSnapshotStore,
  SourceRecordsUnverifiedError,
} from './SourceRecordSnapshotStore.ts'
import { savingStage } from './stageFailure.ts'

/**
 * Counted in UTF-16 units. Even at six bytes each, the longest JSON escape, a part takes 393,216
 * bytes, within the 524,288 of a record value.
 */
const longestPart = 65_536

const metadataSchema = z.strictObject({
  kind: z.literal('routine-json-records-1'),
  items: countSchema.max(100_000),
})

const partSchema = z.strictObject({
  index: countSchema,
  part: countSchema,
  last: z.boolean(),
  text: z.string().max(longestPart),
})

/** Keeps a list of values of any size among the saved stages of a work. */
export class StagedJsonRecords {
  #snapshots: SourceRecordSnapshotStore
  #serializer: CooperativeSerializer

  constructor(snapshots: SourceRecordSnapshotStore, serializer: CooperativeSerializer) {
    this.#snapshots = snapshots
    this.#serializer = serializer
  }

  async write(key: string, values: readonly unknown[]) {
    const metadata = metadataSchema.parse({ kind: 'routine-json-records-1', items: values.length })
    await savingStage(() =>
      this.#snapshots.replace({
        key,
        metadata: JSON.stringify(metadata),
        records: this.#recordsOf(values),
      }),
    )
  }

  /** Nothing when there is none. */
  async read(key: string): Promise<unknown[] | undefined> {
    const head = await this.#snapshots.read(key)
    if (!head) return undefined
    const metadata = metadataSchema.safeParse(parseJson(head.metadata)).data
    const values: unknown[] = []
    let texts: string[] = []
    for await (const { id, value } of this.#snapshots.records(head.reference)) {
      const part = partSchema.safeParse(parseJson(value)).data
      // After two parts of value 0, only index 1 with part 0 may follow, if the second was marked
      // last.
      const isNext =
        part?.index === values.length &&
        part.part === texts.length &&
        id === jsonDigest([part.index, part.part])
      if (!isNext) throw new SourceRecordsUnverifiedError()
      texts.push(part.text)
      await this.#serializer.checkpoint(Buffer.byteLength(part.text))
      if (!part.last) continue
      const parsed = parseJson(texts.join(''))
      if (parsed === undefined) throw new SourceRecordsUnverifiedError()
      values.push(parsed)
      texts = []
    }
    if (texts.length > 0 || values.length !== metadata?.items)
      throw new SourceRecordsUnverifiedError()
    return values
  }

  async *#recordsOf(values: readonly unknown[]): AsyncGenerator<SourceRecord> {
    for (const [index, value] of values.entries()) {
      const text = await this.#serializer.stringify(value)
      // A text of 150,000 units gives parts of 65,536, 65,536 and 18,928. A cut may split a
      // surrogate pair; JSON.stringify escapes the halves, and joining the parts makes them whole.
      for (let part = 0; part * longestPart < text.length; part++) {
        const end = (part + 1) * longestPart
        const last = end >= text.length
        yield {
          id: jsonDigest([index, part]),
          value: JSON.stringify({ index, part, last, text: text.slice(part * longestPart, end) }),
        }
      }
    }
  }
}
