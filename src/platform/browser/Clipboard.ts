import type { DesktopClipboard } from '../Desktop.ts'
import { WindowGoneError } from '../WindowGoneError.ts'
import type { Windows } from './Windows.ts'

/** The page has the clipboard's rights, for the user has just pressed or pasted there. */
export class Clipboard implements DesktopClipboard {
  #windows: Windows

  constructor(windows: Windows) {
    this.#windows = windows
  }

  async writeText(text: string) {
    const window = this.#windows.forDialog()
    if (!window) throw new WindowGoneError()
    await window.link.perform('copyText', text)
  }

  async readImages() {
    const images = await this.#windows.forDialog()?.link.perform('pastedImages')
    return (images ?? []).map(({ mediaType, base64 }) => ({
      mediaType,
      bytes: Buffer.from(base64, 'base64'),
    }))
  }
}
