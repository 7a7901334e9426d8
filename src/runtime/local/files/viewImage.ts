import { readFile } from 'node:fs/promises'
import type { DesktopImages } from '../../../platform/Desktop.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import {
  type LocalImageResult,
  localImageResultSchema,
} from '../../../shared/records/localTools.ts'
import { inspectItem } from './inspectItem.ts'

const largestFile = 64 * 1024 * 1024
const longestSide = 2048

/** A still picture that any model can look at. */
export async function readImage(
  path: string,
  images: Pick<DesktopImages, 'resize'>,
): Promise<LocalImageResult> {
  const item = await inspectItem(path)
  if (item?.type !== 'file' || item.size > largestFile) {
    refuse(
      'Choose an image smaller than 64 MB, or generate a smaller preview in an authorized folder.',
    )
  }
  const file = await readFile(path)
  if (!isImage(file)) {
    refuse('View a PNG, JPEG, GIF, or WebP image. Export other formats to a PNG preview first.')
  }
  const size = { maximumWidth: longestSide, maximumHeight: longestSide }
  const options = { ...size, format: 'jpeg', quality: 90, background: 'white' } as const
  const resized = await images.resize(file, options).catch(() => null)
  const image = localImageResultSchema.safeParse({
    ...resized,
    data: resized?.bytes.toString('base64'),
    mimeType: 'image/jpeg',
  })
  if (image.success) return image.data
  refuse('This image could not be decoded. Export a PNG or JPEG preview and try that file.')
}

function isImage(bytes: Buffer) {
  const begin = bytes.toString('latin1', 0, 12)
  return /^(?:\x89PNG\r\n\x1a\n|\xff\xd8\xff|GIF8[79]a|RIFF[\s\S]{4}WEBP)/.test(begin)
}

function refuse(message: string): never {
  throw new ProductError('validation-failed', message)
}
