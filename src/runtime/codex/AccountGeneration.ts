import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { ifPresent } from '../../shared/errors/ifPresent.ts'
import { writeFileAtomically } from '../../shared/node/storage/writeFileAtomically.ts'

/** A text that each sign-in renews, so that the same address after it counts as another account. */
export class AccountGeneration {
  #file: string
  #current: Promise<string> | null = null

  constructor(file: string) {
    this.#file = file
  }

  read() {
    return this.#current ?? this.#keep(this.#load())
  }

  async renew() {
    await this.#keep(this.#write())
  }

  #keep(generation: Promise<string>) {
    this.#current = generation
    // The next to ask tries again.
    generation.catch(() => {
      if (this.#current === generation) this.#current = null
    })
    return generation
  }

  async #load() {
    return (await ifPresent(readFile(this.#file, 'utf8'))) ?? this.#write()
  }

  async #write() {
    const generation = randomUUID()
    await writeFileAtomically(this.#file, generation)
    return generation
  }
}
