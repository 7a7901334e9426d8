/*
 * Saves an ordered list of records under one key in the stage store and reads it back page by
 * page. Writing goes from the bottom up: page bodies named by their digest, then one index per
 * page with its tree proof, then the head, which makes the new snapshot visible. Reading goes the
 * other way, from head to index to body, and checks each against digests. Replacements share one
 * queue; readers stay outside it and compare the head again to notice that a snapshot has changed.
 */
import * as z from 'zod'
import type { StageStore } from '../../../runtime/stages/SavedGeneration.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { isSameJson } from '../../../shared/isSameJson.ts'
import { KeyedSerialQueue } from '../../../shared/KeyedSerialQueue.ts'
import type { LongWork } from '../../../shared/node/LongWork.ts'
import { parseJson } from '../../../shared/parseJson.ts'
import { countSchema, hexDigestSchema } from '../../../shared/records/scalars.ts'
import type { CurrencyCheck } from './CooperativeSerializer.ts'
import { jsonDigest } from './jsonDigest.ts'
import { type ProofStep, provesPage, RecordTree } from './recordTree.ts'

const recordsOfPage = 32
const bytesOfPage = 4_194_304
const mostPages = 1_000_000
/**
 * The length of {"records":[]}, to which each record adds its own bytes and one for a comma. The
 * first record has no comma, so the running sum is one byte above the real size and never below
 * it.
 */
const emptyPageBytes = 14

const boundedText = (limit: number) =>
  z
    .string()
    .max(limit)
    .refine((text) => Buffer.byteLength(text) <= limit)

const sourceRecordSchema = z.strictObject({ id: hexDigestSchema, value: boundedText(524_288) })
export type SourceRecord = z.infer<typeof sourceRecordSchema>

const pageSchema = z.strictObject({
  records: z.array(sourceRecordSchema).min(1).max(recordsOfPage),
})

/**
 * Every page holds 1 to 32 records, so three pages mean 3 to 96 of them, and no pages go only with
 * no records.
 */
const referenceSchema = z
  .strictObject({
    key: hexDigestSchema,
    revision: hexDigestSchema,
    tree: hexDigestSchema,
    metadata: hexDigestSchema,
    pages: countSchema.max(mostPages),
    records: countSchema.max(mostPages * recordsOfPage),
  })
  .refine(({ pages, records }) => records >= pages && records <= pages * recordsOfPage)
export type SourceRecordReference = z.infer<typeof referenceSchema>

const metadataSchema = boundedText(65_536)
const headSchema = z.strictObject({
  kind: z.literal('routine-source-records-1'),
  reference: referenceSchema,
  metadata: metadataSchema,
})

/**
 * Twenty proof steps are enough because a million pages need 20 levels above the leaves: 2 to the
 * power of 20 is 1,048,576.
 */
const indexSchema = z.strictObject({
  index: countSchema,
  records: z.int().min(1).max(recordsOfPage),
  body: hexDigestSchema,
  proof: z.array(z.strictObject({ hash: hexDigestSchema, left: z.boolean() })).max(20),
})

interface Needs {
  stages: StageStore
  signal: AbortSignal
  assertCurrent: CurrencyCheck
  work?: Pick<LongWork, 'pause'>
}

interface SnapshotContent {
  key: string
  /** Tells what the records are. */
  metadata: string
  records: Iterable<SourceRecord> | AsyncIterable<SourceRecord>
}

interface ClosedPage {
  body: string
  records: number
}

/** What was saved doesn't hold what it says, as after damage. Its owner removes it and begins anew. */
export class SourceRecordsUnverifiedError extends ProductError {
  constructor() {
    super('validation-failed', 'Saved source records could not be verified.')
  }
}

/**
 * Keeps a list of any length among the saved stages of a work: whole as it was written, or not at
 * all. Pages never change, so that the next snapshot writes only what is new, and takes the others out.
 */
export class SourceRecordSnapshotStore {
  #needs: Needs
  #queue = new KeyedSerialQueue()
  /** The pages of what was last written here, by key and revision. */
  #written = new Map<string, { revision: string; pages: ClosedPage[] }>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * Each replacement reads the old head, writes and then takes out, which must not interleave with
   * another one; the queue name is the same for all keys.
   */
  replace(content: SnapshotContent): Promise<SourceRecordReference> {
    return this.#queue.run('snapshot', () => this.#replace(content))
  }

  /** Nothing when there is none. */
  async read(key: string) {
    const text = await this.#stage('read', hexDigestSchema.parse(key))
    if (text === null) return undefined
    const head = headSchema.safeParse(parseJson(text)).data
    // A missing head was answered above; one that is there but fails here counts as damage. The
    // key guards against a head that was saved under another name, and the revision against a
    // change in any other field of the reference.
    const isTrue =
      head &&
      head.reference.key === key &&
      head.reference.metadata === jsonDigest(head.metadata) &&
      head.reference.revision === revisionOf(head.reference)
    if (!isTrue) throw new SourceRecordsUnverifiedError()
    return { metadata: head.metadata, reference: head.reference }
  }

  async page(reference: SourceRecordReference, page: number) {
    const { pages } = referenceSchema.parse(reference)
    if (!Number.isInteger(page) || page < 0 || page >= pages)
      throw refusal('Source record page is outside its snapshot.')
    await this.#assertHead(reference)
    const records = await this.#readPage(reference, page)
    await this.#assertHead(reference)
    return records
  }

  async *records(reference: SourceRecordReference) {
    await this.#assertHead(reference)
    let count = 0
    for (let page = 0; page < reference.pages; page++) {
      // A page that another snapshot has taken out meanwhile tells so itself.
      const records = await this.#readPage(reference, page)
      count += records.length
      yield* records
    }
    // Records have already been handed out by now, so a caller may rely on them only when the loop
    // ends without an error; one that stops early skips these last two checks.
    if (count !== reference.records) throw new SourceRecordsUnverifiedError()
    await this.#assertHead(reference)
  }

  /** Its pages stay until the work itself is forgotten. */
  async remove(key: string) {
    await this.#stage('remove', hexDigestSchema.parse(key))
  }

  async #replace({ key, metadata, records }: SnapshotContent) {
    await this.#assertCurrent()
    hexDigestSchema.parse(key)
    metadataSchema.parse(metadata)
    const before = await this.read(key)
    const known = before ? await this.#pagesOf(before.reference) : []
    const pages = await this.#writePages(key, records, new Set(known.map(({ body }) => body)))
    const tree = new RecordTree(pages.map((page, index) => leafHash(key, index, page)))
    const identity = {
      key,
      tree: tree.hash,
      metadata: jsonDigest(metadata),
      pages: pages.length,
      records: pages.reduce((sum, page) => sum + page.records, 0),
    }
    const reference = referenceSchema.parse({ ...identity, revision: revisionOf(identity) })
    this.#written.set(key, { revision: reference.revision, pages })
    // Equal content is cut and hashed alike and gives the same revision. Going on would take out
    // the very indexes that the head needs, because old and new ones would have the same keys.
    if (before && isSameJson(before.reference, reference)) return reference
    for (const [index, page] of pages.entries())
      await this.#writeIndex(reference, index, page, tree.proof(index))
    // Until this write, readers still find the old head with its pages. Taking out comes after it,
    // since a stop in between then leaves only surplus pages, not a head that points to nothing.
    await this.#writeHead(reference, metadata)
    if (before) await this.#takeOut(before.reference, known, pages)
    await this.#assertCurrent()
    return reference
  }

  async #writePages(key: string, records: SnapshotContent['records'], known: Set<string>) {
    const pages: ClosedPage[] = []
    const ids = new Set<string>()
    let open: SourceRecord[] = []
    let bytes = emptyPageBytes
    const close = async () => {
      if (pages.length === mostPages) throw refusal('Source record page limit exceeded.')
      const text = JSON.stringify({ records: open })
      if (Buffer.byteLength(text) > bytesOfPage)
        throw refusal('Source record page exceeds its bound.')
      const body = jsonDigest(text)
      // An unchanged page keeps its digest and is not written again. Pages are cut from the start,
      // so appending to a list leaves those before its last page as they were.
      if (!known.has(body)) await this.#write(bodyKey(key, body), text)
      pages.push({ body, records: open.length })
      open = []
      bytes = emptyPageBytes
      await this.#needs.work?.pause()
    }
    for await (const given of records) {
      this.#needs.signal.throwIfAborted()
      const record = sourceRecordSchema.parse(given)
      if (ids.has(record.id)) throw refusal('Source record identity was repeated in one snapshot.')
      ids.add(record.id)
      const size = Buffer.byteLength(JSON.stringify(record)) + 1
      // The page is closed before the record that doesn't fit, so 33 small records make pages of
      // 32 and 1. An empty page is never closed, as reading requires at least one record.
      if (open.length === recordsOfPage || (open.length > 0 && bytes + size > bytesOfPage))
        await close()
      open.push(record)
      bytes += size
    }
    if (open.length > 0) await close()
    return pages
  }

  async #writeIndex(
    { key, revision }: SourceRecordReference,
    index: number,
    { records, body }: ClosedPage,
    proof: ProofStep[],
  ) {
    await this.#write(
      indexKey(key, revision, index),
      JSON.stringify({ index, records, body, proof }),
    )
    await this.#needs.work?.pause()
  }

  async #writeHead(reference: SourceRecordReference, metadata: string) {
    const text = JSON.stringify({ kind: 'routine-source-records-1', reference, metadata })
    await this.#assertCurrent()
    try {
      await this.#write(reference.key, text)
    } catch (failure) {
      // Only the answer may have been lost.
      if ((await this.#stage('read', reference.key)) !== text) throw failure
    }
  }

  /** Hundreds of snapshots of a growing list would fill the disk. */
  async #takeOut(
    { key, revision }: SourceRecordReference,
    known: ClosedPage[],
    pages: ClosedPage[],
  ) {
    // From pages A and B to A and C, both old indexes go, since their keys carry the old revision,
    // but only the body of B.
    const kept = new Set(pages.map(({ body }) => body))
    for (const [index, { body }] of known.entries()) {
      await this.#stage('remove', indexKey(key, revision, index))
      if (!kept.has(body)) await this.#stage('remove', bodyKey(key, body))
    }
  }

  /** Those that can still be found. */
  async #pagesOf({ key, revision, pages }: SourceRecordReference) {
    const written = this.#written.get(key)
    // The revision must match because the entry is set before the head is written, and a failed
    // write leaves the two apart.
    if (written?.revision === revision) return written.pages
    const found: ClosedPage[] = []
    for (let page = 0; page < pages; page++) {
      const text = await this.#stage('read', indexKey(key, revision, page))
      const index = indexSchema.safeParse(parseJson(text ?? '')).data
      // With one index gone the whole list counts as unknown: all pages are written again and none
      // is taken out.
      if (!index) return []
      found.push(index)
    }
    return found
  }

  async #readPage(reference: SourceRecordReference, page: number) {
    const { key, revision, tree, pages } = reference
    const index = indexSchema.safeParse(
      parseJson((await this.#stage('read', indexKey(key, revision, page))) ?? ''),
    ).data
    // The position comes from the caller and not from the saved index, so that a valid page from
    // another place fails the proof.
    const proof = index && { page, proof: index.proof, leaf: leafHash(key, page, index) }
    if (!proof || index.index !== page || !provesPage({ hash: tree, pages }, proof))
      throw await this.#unverified(reference)
    const text = (await this.#stage('read', bodyKey(key, index.body))) ?? ''
    const isTrue = Buffer.byteLength(text) <= bytesOfPage && jsonDigest(text) === index.body
    const body = isTrue ? pageSchema.safeParse(parseJson(text)).data : undefined
    if (body?.records.length !== index.records) throw await this.#unverified(reference)
    await this.#needs.work?.pause()
    return body.records
  }

  /** Pages are also missing when another snapshot has just taken the place of this one. */
  async #unverified(reference: SourceRecordReference) {
    // When the head has moved on, this throws a conflict and the caller never gets the other
    // error.
    await this.#assertHead(reference)
    return new SourceRecordsUnverifiedError()
  }

  async #assertHead(reference: SourceRecordReference) {
    const head = await this.read(reference.key)
    if (isSameJson(head?.reference, reference)) return
    throw new ProductError('conflict', 'The source record snapshot has changed.')
  }

  #write(key: string, text: string) {
    this.#needs.signal.throwIfAborted()
    return this.#needs.stages.write(key, text)
  }

  /** The stages themselves refuse a turn that has ended, so only the signal is asked each time. */
  async #stage<Name extends 'read' | 'remove'>(name: Name, key: string) {
    this.#needs.signal.throwIfAborted()
    const answer = await this.#needs.stages[name](key)
    this.#needs.signal.throwIfAborted()
    return answer as Awaited<ReturnType<StageStore[Name]>>
  }

  async #assertCurrent() {
    this.#needs.signal.throwIfAborted()
    await this.#needs.assertCurrent()
    this.#needs.signal.throwIfAborted()
  }
}

type Identity = Omit<SourceRecordReference, 'revision'>

/**
 * The array fixes the order of the fields, and a revision that is also in the argument is ignored,
 * so a saved reference can be checked with the same function.
 */
function revisionOf({ key, metadata, tree, pages, records }: Identity) {
  return jsonDigest(['source-revision-1', key, metadata, tree, pages, records])
}

function leafHash(key: string, page: number, { body, records }: ClosedPage) {
  return jsonDigest(['source-leaf-1', key, page, body, records])
}

/**
 * The key is part of the name, so two snapshots with an equal page hold a copy each, and taking
 * out one leaves the other.
 */
const bodyKey = (key: string, body: string) => jsonDigest(['source-body-1', key, body])

/**
 * With the revision in the name, old and new indexes stand side by side until the head is changed.
 */
const indexKey = (key: string, revision: string, page: number) =>
  jsonDigest(['source-index-1', key, revision, page])

function refusal(message: string) {
  return new ProductError('validation-failed', message)
}
