import { join } from 'node:path'
import * as z from 'zod'
import { offsetDateTimeSchema } from '../../records/scalars.ts'
import type { SystemClock } from '../../SystemClock.ts'
import { RecordFile } from './RecordFile.ts'

const looksSchema = z.object({
  lastLookAt: offsetDateTimeSchema,
  /** Since then the clock has made no jump. */
  steadySince: offsetDateTimeSchema,
})

const hour = 3_600_000
const longestAbsenceMs = 72 * hour
/** The daily tidy may begin a little earlier than the day before. */
const restMs = 20 * hour

/**
 * Says whether the clock can be trusted with what nobody can take back. One that is a month ahead would
 * empty the trash at once: after a jump, as after a long absence, it has to go on evenly for a day.
 */
export class SteadyClock {
  #clock: Pick<SystemClock, 'now'>
  #looks: RecordFile<typeof looksSchema>

  constructor(userData: string, clock: Pick<SystemClock, 'now'>) {
    this.#clock = clock
    // Without its looks, a clock is as good as new.
    const setAside = async () => {}
    this.#looks = new RecordFile(join(userData, 'clock-looks.json'), looksSchema, { setAside })
  }

  /** To be asked each time before something is deleted for good, for every question is a look. */
  async isSteady() {
    const now = this.#clock.now()
    const { steadySince } = await this.#looks.update((before) => {
      const passedMs = now.getTime() - Date.parse(before?.lastLookAt ?? '')
      const isEven = passedMs > -hour && passedMs <= longestAbsenceMs
      const lastLookAt = now.toISOString()
      return { lastLookAt, steadySince: before && isEven ? before.steadySince : lastLookAt }
    })
    return now.getTime() - Date.parse(steadySince) >= restMs
  }
}
