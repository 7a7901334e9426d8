/*
 * Keeps one value as JSON text under a fixed key in an optional store, and checks it against a
 * schema when it is read back. Both directions catch their failures and report them to
 * diagnostics, so a caller sees a missing, broken or outdated value alike as undefined.
 */
import type * as z from 'zod'
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import { parseJson } from '../shared/parseJson.ts'
import type { SavedStages } from '../supervision/turn/SavedStages.ts'

export type StageStore = Pick<SavedStages, 'read' | 'write'>

/** What a later turn would otherwise have to find out again. No work fails for want of it. */
export class SavedValue<T> {
  #stages: StageStore | undefined
  #key: string
  #schema: z.ZodType<T>

  constructor(stages: StageStore | undefined, key: string, schema: z.ZodType<T>) {
    this.#stages = stages
    this.#key = key
    this.#schema = schema
  }

  async read() {
    try {
      const text = await this.#stages?.read(this.#key)
      // Empty text counts as nothing saved.
      return text ? this.#schema.parse(parseJson(text)) : undefined
    } catch (failure) {
      diagnostics.capture('routine.checkpoint', failure, { stage: 'read' })
      return undefined
    }
  }

  async write(value: T) {
    try {
      await this.#stages?.write(this.#key, JSON.stringify(value))
    } catch (failure) {
      diagnostics.capture('routine.checkpoint', failure, { stage: 'storage' })
    }
  }
}
