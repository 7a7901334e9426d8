/*
 * Shrinks the picture behind an address to fit the given limits and encodes it anew as base64, by
 * way of a canvas that never joins the document.
 */
import type { ResizeOptions } from '../Desktop.ts'
import type { ResizedPicture } from './pageTasks.ts'

/** Null when the address has no image that the browser knows. */
export async function resizeImage({
  address,
  options,
}: {
  address: string
  options: ResizeOptions
}): Promise<ResizedPicture | null> {
  const data = await (await fetch(address)).blob()
  const image = await createImageBitmap(data).catch(() => null)
  if (!image) return null
  const { maximumWidth, maximumHeight, format, quality = 90, background } = options
  // One factor for both sides keeps the proportions, and the 1 keeps small pictures from growing:
  // 4000 × 3000 within 1000 × 1000 gives 0.25, so 1000 × 750.
  const scale = Math.min(1, maximumWidth / image.width, maximumHeight / image.height)
  // A very flat picture could round to 0, and an empty canvas encodes to no image.
  const width = Math.max(1, Math.round(image.width * scale))
  const height = Math.max(1, Math.round(image.height * scale))

  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d')!
  context.imageSmoothingQuality = 'high'
  if (background) {
    context.fillStyle = background
    context.fillRect(0, 0, width, height)
  }
  context.drawImage(image, 0, 0, width, height)
  image.close()
  // Not `toBlob`: in a page that nobody sees it takes a second.
  const url = canvas.toDataURL(`image/${format}`, quality / 100)
  return { width, height, base64: url.slice(url.indexOf(',') + 1) }
}
