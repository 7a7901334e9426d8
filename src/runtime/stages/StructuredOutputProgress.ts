import type { RunEvent } from '../../shared/records/runs.ts'

/** A JSON object, which a model may put into a code fence. */
const beginningOfObject = /^\s*(```(json)?\s*)?\{/
const longestBeginning = 100

/** Tells from the events of a run whether its model is just writing the structured answer. */
export class StructuredOutputProgress {
  #beginning = ''
  #itemId: string | undefined
  #lastSign = Number.NEGATIVE_INFINITY

  observe(event: RunEvent) {
    if (event.type === 'structured-output') this.#lastSign = performance.now()
    if (event.type === 'tool' && event.phase === 'started') this.#forget()
    if (event.type !== 'assistant') return
    const { text, partial, itemId, assistantPhase } = event
    if (itemId !== this.#itemId || !partial || assistantPhase === 'commentary') this.#forget()
    this.#itemId = itemId
    if (assistantPhase === 'commentary') return
    this.#beginning = (this.#beginning + text).slice(0, longestBeginning)
    if (text.trim() && beginningOfObject.test(this.#beginning)) this.#lastSign = performance.now()
    if (!partial) this.#beginning = ''
  }

  /** How much longer the model may take for its next words. */
  remainingMs(idleMs: number) {
    return Math.max(0, this.#lastSign + idleMs - performance.now())
  }

  #forget() {
    this.#beginning = ''
    this.#lastSign = Number.NEGATIVE_INFINITY
  }
}
