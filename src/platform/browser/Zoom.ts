import type { ProtocolSession } from './BrowserPipe.ts'
import { readNote, writeNote } from './profileNotes.ts'

const steps = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2]

/** How large pages are drawn. It outlives a restart, for it follows from the user's eyes. */
export class Zoom {
  #file: () => string
  #changed: () => void
  #factor: number | undefined

  constructor(file: () => string, changed: () => void) {
    this.#file = file
    this.#changed = changed
  }

  /** One step larger or smaller, or 0 for the actual size. */
  change(direction: -1 | 0 | 1) {
    const now = steps.indexOf(this.#read())
    this.#factor = direction === 0 ? 1 : (steps[now + direction] ?? this.#factor)
    writeNote(this.#file(), String(this.#factor))
    this.#changed()
  }

  async apply(page: ProtocolSession) {
    const scale = this.#read()
    // The screen's own ratio shows only without an override.
    await page.send('Emulation.clearDeviceMetricsOverride')
    if (scale === 1) return
    const { result } = await page.send('Runtime.evaluate', { expression: 'devicePixelRatio' })
    await page.send('Emulation.setDeviceMetricsOverride', {
      width: 0,
      height: 0,
      mobile: false,
      deviceScaleFactor: result.value * scale,
      scale,
    })
  }

  #read(): number {
    if (this.#factor === undefined) {
      this.#factor = Number(readNote(this.#file()))
      if (!steps.includes(this.#factor)) this.#factor = 1
    }
    return this.#factor
  }
}
