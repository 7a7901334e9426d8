import { createHash } from 'node:crypto'
import { settleTime } from '../../agents/sources/times.ts'

/** Of the computer, by which the times of the story are settled. */
export const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone

/** "today 11:00" or "monday+7 09:00" as an instant, "today+2" as a date. */
export const at = (time: string) => settleTime(time)

export const digest = (text: string) => createHash('sha256').update(text).digest('hex')

/** The same id for the same name, in every run. */
export function idOf(name: string) {
  const [a, b, c, d, e] = [8, 12, 15, 18, 30].map((end, index, ends) =>
    digest(name).slice(ends[index - 1] ?? 0, end),
  )
  return `${a}-${b}-4${c}-8${d}-${e}`
}

export const claude = {
  providerId: 'anthropic',
  connectionId: 'anthropic-claude',
  accountScope: 'anna',
  modelId: null,
  reasoningOptionId: null,
}
