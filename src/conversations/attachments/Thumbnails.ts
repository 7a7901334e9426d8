import { readFile, stat } from 'node:fs/promises'
import type { DesktopImages } from '../../platform/Desktop.ts'
import type { ContextAttachment } from '../../shared/records/runProfiles.ts'

type Thumbnail = ContextAttachment['thumbnail']

const size = { width: 96, height: 72 }
const longestUrl = 100_000
/** Scans are not worth the wait. */
const longestImage = 10_000_000

/** Small pictures of what the user attaches. Whatever goes wrong, there is just none. */
export class Thumbnails {
  #images: DesktopImages

  constructor(images: DesktopImages) {
    this.#images = images
  }

  async ofFile(path: string, presentation: ContextAttachment['presentation']): Promise<Thumbnail> {
    const made = await this.#images.fileThumbnail(path, size).catch(() => null)
    // Where the desktop makes none, a picture can still be made smaller.
    if (made) return this.ofImage(made)
    if (presentation !== 'image' || (await stat(path)).size > longestImage) return undefined
    return this.ofImage(await readFile(path))
  }

  async ofImage(image: Buffer): Promise<Thumbnail> {
    const options = { maximumWidth: size.width, maximumHeight: size.height, format: 'png' } as const
    const small = await this.#images.resize(image, options).catch(() => null)
    if (!small) return undefined
    const { bytes, width, height } = small
    const dataUrl = `data:image/png;base64,${bytes.toString('base64')}`
    return dataUrl.length <= longestUrl ? { dataUrl, width, height } : undefined
  }
}
