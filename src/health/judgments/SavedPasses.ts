import * as z from 'zod'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { parseJson } from '../../shared/parseJson.ts'
import { runProfileSchema } from '../../shared/records/runProfiles.ts'
import type { SavedStages } from '../../supervision/turn/SavedStages.ts'

const passSchema = z.object({
  text: z.string().max(512_000),
  value: z.unknown(),
  effectiveProfile: runProfileSchema.nullable(),
  fallbackReason: z.string().nullable(),
  /** The one finding that this pass looked at more closely. */
  expandedFinding: z.string().length(64).optional(),
})
/** The answer of the AI to one question. */
export type Pass = z.infer<typeof passSchema>

const mostPasses = 14
const passesSchema = z.array(passSchema).max(mostPasses)

export type StageStore = Pick<SavedStages, 'read' | 'write'>

/** The answers of one review. When it is interrupted, the next one need not ask the AI again. */
export class SavedPasses {
  list: Pass[] = []
  #stages: StageStore | undefined
  #key: string

  constructor(stages: StageStore | undefined, key: string) {
    this.#stages = stages
    this.#key = key
  }

  async load() {
    try {
      const text = await this.#stages?.read(this.#key)
      if (text) this.list = passesSchema.parse(parseJson(text))
    } catch (failure) {
      diagnostics.capture('routine.checkpoint', failure, { stage: 'read' })
    }
  }

  /** A closer look takes the place of an earlier one at the same finding. */
  async add(pass: Pass) {
    const { expandedFinding } = pass
    const others = this.list.filter(
      (other) => !expandedFinding || other.expandedFinding !== expandedFinding,
    )
    this.list = [...others, pass].slice(-mostPasses)
    try {
      await this.#stages?.write(this.#key, JSON.stringify(this.list))
    } catch (failure) {
      diagnostics.capture('routine.checkpoint', failure, { stage: 'storage' })
    }
  }
}
