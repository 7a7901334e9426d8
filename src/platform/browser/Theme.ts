import type { DesktopTheme } from '../Desktop.ts'
import type { ProtocolSession } from './BrowserPipe.ts'

type Source = Parameters<DesktopTheme['setSource']>[0]

/** The colour scheme that pages prefer. */
export class Theme implements DesktopTheme {
  #source: Source = 'system'
  #changed: () => void

  constructor(changed: () => void) {
    this.#changed = changed
  }

  setSource(source: Source) {
    this.#source = source
    this.#changed()
  }

  async apply(page: ProtocolSession) {
    const value = this.#source === 'system' ? '' : this.#source
    await page.send('Emulation.setEmulatedMedia', {
      features: [{ name: 'prefers-color-scheme', value }],
    })
  }
}
