import * as z from 'zod'
import { runProfileSchema } from '../../shared/records/runProfiles.ts'
import { SavedValue, type StageStore } from '../SavedValue.ts'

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

/** The answers of one review. When it is interrupted, the next one need not ask the AI again. */
export class SavedPasses {
  list: Pass[] = []
  #saved: SavedValue<Pass[]>

  constructor(stages: StageStore | undefined, key: string) {
    this.#saved = new SavedValue(stages, key, passesSchema)
  }

  async load() {
    this.list = (await this.#saved.read()) ?? []
  }

  /** A closer look takes the place of an earlier one at the same finding. */
  async add(pass: Pass) {
    const { expandedFinding } = pass
    const others = this.list.filter(
      (other) => !expandedFinding || other.expandedFinding !== expandedFinding,
    )
    this.list = [...others, pass].slice(-mostPasses)
    await this.#saved.write(this.list)
  }
}
