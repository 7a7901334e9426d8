import { resolve } from 'node:path'
import * as z from 'zod'
import { deepFreeze } from '../../shared/deepFreeze.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { FileSnapshotCache } from '../../shared/node/storage/FileSnapshotCache.ts'
import { keepDamagedFile } from '../../shared/node/storage/keepDamagedFile.ts'
import { isDamage } from '../../shared/node/storage/RecordFile.ts'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import { writeJsonAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import {
  type MaintenanceDecision,
  maintenanceDecisionSchema,
} from '../../shared/records/maintenanceDecisions.ts'

type Decisions = readonly MaintenanceDecision[]

/** By path, so that two objects for one file take turns, too. */
const queue = new KeyedSerialQueue()

/**
 * The file with all recommendations that were ever made. As long as nobody else writes it, each of them
 * is read and checked once: an answer costs no more than writing the file.
 */
export class DecisionFile {
  #path: string
  #file: FileSnapshotCache<never>
  #known: { revision: string | undefined; decisions: Decisions } | undefined

  constructor(path: string) {
    this.#path = resolve(path)
    this.#file = new FileSnapshotCache(path)
  }

  /** The latest first. Nobody may change them. */
  read(): Promise<Decisions> {
    return queue.run(this.#path, () => this.#load())
  }

  /** The change leaves in place what stays as it was. */
  update(change: (decisions: Decisions) => Decisions): Promise<Decisions> {
    return queue.run(this.#path, async () => {
      const before = await this.#load()
      const known = new Set(before)
      const decisions = latestFirst(
        change(before).map((one) =>
          known.has(one) ? one : deepFreeze(maintenanceDecisionSchema.parse(one)),
        ),
      )
      const isSame =
        decisions.length === before.length && decisions.every((one, index) => one === before[index])
      if (isSame) return before
      this.#known = undefined
      await writeJsonAtomically(this.#path, decisions)
      this.#known = { revision: await this.#file.revision(), decisions }
      return decisions
    })
  }

  async #load() {
    const revision = await this.#file.revision()
    if (this.#known && this.#known.revision === revision) return this.#known.decisions
    const decisions = deepFreeze(latestFirst(await this.#parse()))
    // What was read while the file changed may be neither the old nor the new content.
    if (revision === (await this.#file.revision())) this.#known = { revision, decisions }
    return decisions
  }

  async #parse() {
    try {
      return (await readRecordFile(this.#path, z.array(maintenanceDecisionSchema))) ?? []
    } catch (failure) {
      if (!isDamage(failure)) throw failure
      // Otherwise there would be no recommendation ever again.
      await keepDamagedFile(this.#path)
      return []
    }
  }
}

function latestFirst(decisions: Decisions) {
  return decisions.toSorted((a, b) => Date.parse(b.updatedAt) - Date.parse(a.updatedAt))
}
