import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { asMap } from '../../shared/asMap.ts'
import { extractLastJsonObject } from '../../shared/extractLastJsonObject.ts'
import type { RunConfiguration } from '../../shared/records/runProfiles.ts'
import type { RunEvent } from '../../shared/records/runs.ts'

/** What a run says at its end. */
export class SliceAnswer {
  configuration?: RunConfiguration
  isCompleted = false
  failure?: RoutineStageError
  #texts: string[] = []
  #structured: unknown

  add(event: RunEvent) {
    if (event.type === 'assistant' && !event.partial) this.#texts.push(event.text)
    if (event.type === 'structured-output') this.#structured = event.value
    if (event.type === 'completed') this.isCompleted = true
    if (event.type === 'run-profile' && this.configuration) {
      const { effective, fallbackReason } = event
      this.configuration = { ...this.configuration, effective, fallbackReason }
    }
    if (event.type === 'failed') {
      const { code, message, retryNotBefore } = event
      this.failure = new RoutineStageError(code, message, { retryNotBefore })
    }
  }

  get saysComplete() {
    return asMap(this.#structured ?? extractLastJsonObject(this.#texts))?.complete
  }
}
