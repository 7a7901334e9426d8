import type { DesktopTheme } from '../Desktop.ts'
import type { ProtocolSession } from './BrowserPipe.ts'
import { readNote, writeNote } from './profileNotes.ts'

type Source = Parameters<DesktopTheme['setSource']>[0]

/** When a window has a dark ground, as a condition of a style sheet. */
const darkMedia = { system: '(prefers-color-scheme:dark)', light: 'not all', dark: 'all' }

/** The colour scheme that pages prefer. */
export class Theme implements DesktopTheme {
  #file: () => string
  #changed: () => void
  #source: Source | undefined

  constructor(file: () => string, changed: () => void) {
    this.#file = file
    this.#changed = changed
  }

  setSource(source: Source) {
    // The next window is there before the settings are read, and must not flash in the other colour.
    if (source !== this.#read()) writeNote(this.#file(), source)
    this.#source = source
    this.#changed()
  }

  get darkMedia() {
    return darkMedia[this.#read()]
  }

  async apply(page: ProtocolSession) {
    const source = this.#read()
    const value = source === 'system' ? '' : source
    await page.send('Emulation.setEmulatedMedia', {
      features: [{ name: 'prefers-color-scheme', value }],
    })
  }

  #read(): Source {
    if (!this.#source) {
      const noted = readNote(this.#file())
      this.#source = noted === 'light' || noted === 'dark' ? noted : 'system'
    }
    return this.#source
  }
}
