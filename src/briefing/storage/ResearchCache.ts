import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { compareTexts } from '../../shared/compareTexts.ts'
import { ifPresent } from '../../shared/errors/ifPresent.ts'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import type { WriteCheck } from '../../shared/node/storage/writeCheck.ts'
import { writeJsonAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import {
  type AttendeeResearchCache,
  attendeeResearchCacheSchema,
} from '../../shared/records/briefing.ts'
import { briefingFolder, isOlderThan } from './BriefingStore.ts'

const dayMs = 86_400_000

/** Public facts about the people of a meeting, for the next meetings with the same people. */
export class ResearchCache {
  #folder: string

  constructor(workspace: string) {
    this.#folder = join(briefingFolder(workspace), 'research-cache')
  }

  /** The newest first. What has expired or can't be read is removed on the way. */
  async listFresh(now: Date) {
    const names = (await ifPresent(readdir(this.#folder))) ?? []
    const entries = await Promise.all(names.map((name) => this.#readFresh(name, now)))
    return entries
      .filter((entry) => entry !== undefined)
      .sort((one, other) => compareTexts(other.refreshedAt, one.refreshedAt))
  }

  async write(entry: AttendeeResearchCache, guard?: WriteCheck) {
    const record = attendeeResearchCacheSchema.parse(entry)
    await writeJsonAtomically(join(this.#folder, `${record.cacheKey}.json`), record, guard)
  }

  async #readFresh(name: string, now: Date) {
    const path = join(this.#folder, name)
    // Whoever can't remove them finds them again the next time.
    const remove = () => rm(path, { force: true }).catch(() => {})
    if (name.includes('.json.tmp-')) {
      if (await isOlderThan(path, now.getTime() - dayMs).catch(() => false)) await remove()
      return undefined
    }
    if (!name.endsWith('.json')) return undefined
    const entry = await readRecordFile(path, attendeeResearchCacheSchema).catch(() => undefined)
    if (entry && Date.parse(entry.expiresAt) > now.getTime()) return entry
    await remove()
    return undefined
  }
}
