import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { parseJson } from '../../shared/parseJson.ts'
import {
  type BriefingStageCheckpoint,
  briefingStageCheckpointSchema,
} from '../../shared/records/briefing.ts'
import type { SavedStages } from '../../supervision/turn/SavedStages.ts'

/** Where the stages of one date leave their progress. */
export interface StageCheckpoints {
  read(localDate: string, key: string): Promise<BriefingStageCheckpoint | undefined>
  write(checkpoint: BriefingStageCheckpoint): Promise<void>
  remove(localDate: string, key: string): Promise<void>
}

/** For the turns of a routine's run, of which a later one goes on. */
export class BriefingStageStore implements StageCheckpoints {
  #stages: Pick<SavedStages, 'read' | 'write' | 'remove'>

  constructor(stages: Pick<SavedStages, 'read' | 'write' | 'remove'>) {
    this.#stages = stages
  }

  async read(localDate: string, key: string) {
    const text = await this.#stages.read(storeKey(localDate, key))
    const checkpoint = briefingStageCheckpointSchema.safeParse(parseJson(text ?? '')).data
    return checkpoint?.localDate === localDate && checkpoint.key === key ? checkpoint : undefined
  }

  async write(given: BriefingStageCheckpoint) {
    const checkpoint = briefingStageCheckpointSchema.parse(given)
    const { localDate, key, stage, output } = checkpoint
    // A finished answer can be published without the AI.
    const isFinished = stage === 'research' && output !== undefined
    await this.#stages.write(
      storeKey(localDate, key),
      JSON.stringify(checkpoint),
      isFinished ? 'daily-briefing' : undefined,
    )
  }

  async remove(localDate: string, key: string) {
    await this.#stages.remove(storeKey(localDate, key))
  }
}

/** For briefings that no routine makes: it lasts as long as the workspace is open. */
export class MemoryBriefingStageStore implements StageCheckpoints {
  #checkpoints = new Map<string, BriefingStageCheckpoint>()

  async read(localDate: string, key: string) {
    return structuredClone(this.#checkpoints.get(storeKey(localDate, key)))
  }

  async write(given: BriefingStageCheckpoint) {
    const checkpoint = briefingStageCheckpointSchema.parse(given)
    const { localDate, key } = checkpoint
    this.#checkpoints.set(storeKey(localDate, key), structuredClone(checkpoint))
  }

  async remove(localDate: string, key: string) {
    this.#checkpoints.delete(storeKey(localDate, key))
  }
}

function storeKey(localDate: string, key: string) {
  return sha256Hex(JSON.stringify(['daily-briefing', localDate, key]))
}
