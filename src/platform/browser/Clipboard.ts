import type { DesktopClipboard } from '../Desktop.ts'
import type { HiddenPage } from './HiddenPage.ts'
import type { Windows } from './Windows.ts'

/** The page has the clipboard's rights, for the user has just pressed or pasted there. */
export class Clipboard implements DesktopClipboard {
  #windows: Windows
  #hiddenPage: HiddenPage

  constructor(windows: Windows, hiddenPage: HiddenPage) {
    this.#windows = windows
    this.#hiddenPage = hiddenPage
  }

  async writeText(text: string) {
    const link = this.#windows.forDialog()?.link ?? (await this.#hiddenPage.link())
    await link.perform('copyText', text)
  }

  async readImages() {
    const images = await this.#windows.forDialog()?.link.perform('pastedImages')
    return (images ?? []).map(({ mediaType, base64 }) => ({
      mediaType,
      bytes: Buffer.from(base64, 'base64'),
    }))
  }
}
