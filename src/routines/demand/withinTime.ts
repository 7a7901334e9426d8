import { untilAborted } from '../../shared/untilAborted.ts'

const patienceMs = 5000

/** Planning must not wait for whoever can't answer at once. */
export function withinTime<Answer>(answer: Promise<Answer>) {
  return Promise.race([answer, untilAborted(AbortSignal.timeout(patienceMs))])
}
