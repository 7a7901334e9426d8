import { randomUUID } from 'node:crypto'
import { readdir, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import * as z from 'zod'
import { recordStorageFailure } from '../../../shared/diagnostics/recordStorageFailure.ts'
import { pathExists } from '../../../shared/node/storage/pathExists.ts'
import { readRecordFile } from '../../../shared/node/storage/readRecordFile.ts'
import { writeJsonAtomically } from '../../../shared/node/storage/writeFileAtomically.ts'

/**
 * Half-made copies of items that are on their way to another disk. Each is noted in Tavrin's own data,
 * so that one which a crash has left is found wherever it lies.
 */
export class CopyStages {
  #folder: string
  #inUse = new Set<string>()

  constructor(folder: string) {
    this.#folder = folder
  }

  /** Gives the work a place beside the destination. What is still there at its end goes. */
  async use<T>(destination: string, work: (stage: string) => Promise<T>) {
    const id = randomUUID()
    // Only the beginning of a long name leaves room for the rest.
    const name = `.${basename(destination).slice(0, 50)}${endingOf(id)}`
    const stage = join(dirname(destination), name)
    this.#inUse.add(id)
    try {
      await writeJsonAtomically(this.#noteOf(id), stage)
      return await work(stage)
    } finally {
      await this.#remove(id, stage)
      this.#inUse.delete(id)
    }
  }

  /** Removes what a killed application has left. No other one uses the same data. */
  async removeLeftovers() {
    for (const name of await readdir(this.#folder).catch(() => [])) {
      const id = basename(name, '.json')
      if (this.#inUse.has(id)) continue
      const stage = await readRecordFile(this.#noteOf(id), z.string()).catch(() => undefined)
      // A damaged note must not cost the user anything else.
      if (stage?.endsWith(endingOf(id))) await this.#remove(id, stage)
    }
  }

  async #remove(id: string, stage: string) {
    try {
      await rm(stage, { recursive: true, force: true })
      // While its disk is away, nobody can say that it is gone.
      if (await pathExists(dirname(stage))) await rm(this.#noteOf(id), { force: true })
    } catch (failure) {
      recordStorageFailure(failure)
    }
  }

  #noteOf(id: string) {
    return join(this.#folder, `${id}.json`)
  }
}

function endingOf(id: string) {
  return `.${id}.move-stage`
}
