import { readdir, readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { compareTexts } from '../../shared/compareTexts.ts'
import { deepFreeze } from '../../shared/deepFreeze.ts'
import { ifPresent } from '../../shared/errors/ifPresent.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { inParallel } from '../../shared/inParallel.ts'
import { isDamage, RecordFile } from '../../shared/node/storage/RecordFile.ts'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import { watchStorageOperation } from '../../shared/node/storage/watchStorageOperation.ts'
import { writeJsonAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import { parseJson } from '../../shared/parseJson.ts'
import { hexDigestSchema, recordIdSchema } from '../../shared/records/scalars.ts'
import { type ObligationCandidate, obligationCandidateSchema } from '../../shared/records/tasks.ts'

const processedIndexSchema = z.strictObject({
  schemaVersion: z.literal(1),
  /** The task of each source that was ever placed; null for what the user has dismissed. */
  entries: z.record(hexDigestSchema, recordIdSchema.nullable()),
})

export type Disposition = readonly [fingerprint: string, obligationId: string | null]

interface KnownFile {
  stamp: string
  candidate: ObligationCandidate | undefined
}

/**
 * Proposed tasks that wait for the user or for their placement, and what became of every source that
 * was ever proposed. Whoever places tasks does it in the workspace's turn, and so guards these files.
 */
export class TaskCandidateStore {
  #folder: string
  #candidates: string
  #processed: RecordFile<typeof processedIndexSchema>
  /** How often this store has changed a candidate. */
  #writes = 0
  #scan: Promise<ObligationCandidate[]> | undefined
  #files = new Map<string, KnownFile>()
  #found: { stamp: string; writes: number; candidates: ObligationCandidate[] } | undefined

  constructor(workspace: string) {
    this.#folder = join(workspace, '.tav', 'obligations')
    this.#candidates = join(this.#folder, 'candidates')
    this.#processed = new RecordFile(join(this.#folder, 'processed.json'), processedIndexSchema)
  }

  /** All candidates, the newest first. Nobody can change what this answers. */
  all() {
    this.#scan ??= watchStorageOperation('candidate-scan', () => this.#scanAll()).finally(() => {
      this.#scan = undefined
    })
    return this.#scan
  }

  async get(candidateId: string) {
    return (await readRecordFile(this.#fileOf(candidateId), obligationCandidateSchema)) ?? null
  }

  async put(candidate: ObligationCandidate) {
    const record = obligationCandidateSchema.parse(candidate)
    this.#writes += 1
    await writeJsonAtomically(this.#fileOf(record.candidateId), record)
    this.#writes += 1
  }

  async remove(candidateId: string) {
    this.#writes += 1
    await rm(this.#fileOf(candidateId), { force: true })
    this.#writes += 1
  }

  /** The user doesn't want these tasks. Whatever is interrupted here, a repetition completes. */
  async suppress(candidates: ObligationCandidate[], dismissedAt: string) {
    const disposition = 'candidate-dismissed'
    const hashes = candidates.map(({ draft }) => draft.sources.map((source) => source.fingerprint))
    await inParallel([...candidates.entries()], ([index, { candidateId }]) => {
      const sourceHashes = hashes[index]!
      return this.#record(candidateId, { disposition, candidateId, sourceHashes, dismissedAt })
    })
    await this.markProcessedBatch(hashes.flat().map((fingerprint) => [fingerprint, null]))
    await inParallel(candidates, ({ candidateId }) => this.remove(candidateId))
  }

  /** The user has dismissed a task that was on the list. */
  async suppressObligation(obligationId: string, sourceHashes: string[], dismissedAt: string) {
    const disposition = 'obligation-dismissed'
    const record = { disposition, obligationId, sourceHashes, dismissedAt }
    await this.#record(`obligation-${obligationId}`, record)
    await this.markProcessedBatch(sourceHashes.map((fingerprint) => [fingerprint, null]))
  }

  /** The task of a source, null for a dismissed one, and nothing for one that was never placed. */
  async processedFingerprint(fingerprint: string) {
    return (await this.processed()).get(fingerprint)
  }

  async processed() {
    const index = await this.#processed.read().catch(refuseDamage)
    return new Map(Object.entries(index?.entries ?? {}))
  }

  /** The last entry for a fingerprint counts. */
  async markProcessedBatch(dispositions: Disposition[]) {
    if (!dispositions.length) return
    const update = this.#processed.update((index) => ({
      schemaVersion: 1,
      entries: { ...index?.entries, ...Object.fromEntries(dispositions) },
    }))
    await update.catch(refuseDamage)
  }

  /** What the user has dismissed, for people: nothing reads it back. */
  #record(key: string, record: object) {
    const file = join(this.#folder, 'suppressions', `${safeId(key)}.json`)
    return writeJsonAtomically(file, { schemaVersion: 1, ...record })
  }

  #fileOf(candidateId: string) {
    return join(this.#candidates, `${safeId(candidateId)}.json`)
  }

  async #scanAll() {
    for (;;) {
      const writes = this.#writes
      const folder = await ifPresent(stat(this.#candidates, { bigint: true }))
      if (!folder) return []
      const stamp = `${folder.ino}:${folder.mtimeNs}:${folder.ctimeNs}`
      // Whoever adds, replaces or removes a file leaves the folder another time.
      if (this.#found?.stamp === stamp && this.#found.writes === writes)
        return this.#found.candidates
      const candidates = await this.#readChanged()
      if (writes !== this.#writes) continue
      // Two changes in quick succession may leave it the same one.
      const isSettled = Date.now() - Number(folder.mtimeMs) > 2000
      this.#found = isSettled ? { stamp, writes, candidates } : undefined
      return candidates
    }
  }

  async #readChanged() {
    const names = (await readdir(this.#candidates)).filter((name) => name.endsWith('.json'))
    const files = new Map<string, KnownFile>()
    await inParallel(names, async (name) => {
      const file = await this.#readFile(name)
      if (file) files.set(name, file)
    })
    this.#files = files
    return [...files.values()]
      .flatMap(({ candidate }) => candidate ?? [])
      .sort((one, other) => compareTexts(other.createdAt, one.createdAt))
  }

  async #readFile(name: string): Promise<KnownFile | undefined> {
    const path = join(this.#candidates, name)
    const file = await ifPresent(stat(path, { bigint: true }))
    if (!file) return undefined
    const stamp = `${file.ino}:${file.size}:${file.mtimeNs}:${file.ctimeNs}`
    const known = this.#files.get(name)
    if (known?.stamp === stamp) return known
    const text = await ifPresent(readFile(path, 'utf8'))
    const { data } = obligationCandidateSchema.safeParse(parseJson(text ?? ''))
    return { stamp, candidate: data && deepFreeze(data) }
  }
}

function safeId(id: string) {
  return id.replace(/[^A-Za-z0-9_-]/g, '-').slice(0, 200)
}

function refuseDamage(failure: unknown): never {
  if (!isDamage(failure)) throw failure
  const message = 'Saved task dispositions could not be verified.'
  throw new ProductError('uncertain-outcome', message, {}, { cause: failure })
}
