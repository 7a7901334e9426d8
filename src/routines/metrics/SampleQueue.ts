import {
  type OperatingMetricSample,
  operatingMetricSampleSchema,
} from '../../shared/node/routineStore/operatingMetrics.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'

const mostWaiting = 2048
const batchSize = 128

/** Takes measurements to the store without holding up anybody. */
export class SampleQueue {
  /** How many could not be saved since that was last told. */
  lost = 0
  #store: Pick<RoutineStore, 'recordOperatingMetrics'>
  #waiting: OperatingMetricSample[] = []
  #isWriting = false

  constructor(store: Pick<RoutineStore, 'recordOperatingMetrics'>) {
    this.#store = store
  }

  add(sample: OperatingMetricSample) {
    const isValid = operatingMetricSampleSchema.safeParse(sample).success
    if (!isValid || this.#waiting.length >= mostWaiting) {
      this.#lose(sample)
      return
    }
    this.#waiting.push(sample)
    if (!this.#isWriting) this.#write()
  }

  /** Never fails. */
  async #write() {
    this.#isWriting = true
    while (this.#waiting.length) {
      const batch = this.#waiting.splice(0, batchSize)
      await this.#store.recordOperatingMetrics(batch).catch(() => this.#lose(...batch))
    }
    this.#isWriting = false
  }

  /** With a sample is lost what it tells of others. */
  #lose(...samples: OperatingMetricSample[]) {
    for (const sample of samples) {
      this.lost += 1 + (sample.kind === 'availability' ? sample.lostSamples : 0)
    }
  }
}
