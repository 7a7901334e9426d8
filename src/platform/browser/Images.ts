import type { DesktopImages, ResizeOptions } from '../Desktop.ts'
import type { HiddenPage } from './HiddenPage.ts'

/** A damaged image can at worst end a page that nobody sees. */
export class Images implements DesktopImages {
  #hiddenPage: HiddenPage

  constructor(hiddenPage: HiddenPage) {
    this.#hiddenPage = hiddenPage
  }

  async resize(image: Buffer, options: ResizeOptions) {
    const link = await this.#hiddenPage.link()
    const resized = await link.lend(image, (address) =>
      link.perform('resizeImage', { address, options }),
    )
    if (!resized) return null
    const { base64, width, height } = resized
    return { bytes: Buffer.from(base64, 'base64'), width, height }
  }

  /** This desktop layer makes none; callers show nothing then. */
  async fileThumbnail() {
    return null
  }
}
