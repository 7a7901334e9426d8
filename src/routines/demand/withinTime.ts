import { timeLimit } from '../../shared/timeLimit.ts'
import { whileWanted } from '../../shared/whileWanted.ts'

const patienceMs = 5000

/** Planning must not wait for whoever can't answer at once. */
export function withinTime<Answer>(answer: Promise<Answer>) {
  return whileWanted(answer, timeLimit(patienceMs))
}
