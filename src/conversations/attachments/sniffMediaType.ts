import { readStart } from '../../shared/node/storage/readStart.ts'
import type { RunAttachment } from '../../shared/records/runRequests.ts'

export type SniffedMediaType = Exclude<RunAttachment['mediaType'], 'text/plain'>

/** What a file really holds, whatever it is called; nothing for anything but known media. */
export async function sniffMediaType(path: string, extension: string) {
  return mediaTypeOf(await readStart(path, 64), extension)
}

function mediaTypeOf(bytes: Buffer, extension: string): SniffedMediaType | undefined {
  const has = (text: string, at = 0) => bytes.toString('latin1', at, at + text.length) === text
  if (has('\xff\xd8\xff')) return 'image/jpeg'
  if (has('\x89PNG')) return 'image/png'
  if (has('GIF8')) return 'image/gif'
  if (has('RIFF') && has('WEBP', 8)) return 'image/webp'
  if (has('II*\0') || has('MM\0*')) return 'image/tiff'
  // A text may begin with "BMW"; behind the picture's mark comes the size of its small header.
  if (has('BM') && has('\0\0\0', 15)) return 'image/bmp'
  if (has('%PDF-')) return 'application/pdf'
  if (has('fLaC')) return 'audio/flac'
  if (has('OggS')) return extension === '.webm' ? 'video/webm' : 'audio/ogg'
  if (has('RIFF') && has('WAVE', 8)) return 'audio/wav'
  if (has('RIFF') && has('AVI ', 8)) return 'video/x-msvideo'
  if (has('ID3') || beginsWithSound(bytes)) return extension === '.aac' ? 'audio/aac' : 'audio/mpeg'
  if (has('\x1a\x45\xdf\xa3')) return extension === '.weba' ? 'audio/webm' : 'video/webm'
  if (has('ftyp', 4)) return containerType(bytes.toString('latin1', 8, 12).toLowerCase(), extension)
  if (has('\0\0\x01\xba') || has('\0\0\x01\xb3')) return 'video/mpeg'
  return undefined
}

/** FF FE is the mark of a text in UTF-16, as Windows writes it. */
function beginsWithSound([first, second = 0]: Buffer) {
  return first === 0xff && second >= 0xe0 && second !== 0xfe
}

function containerType(brand: string, extension: string): SniffedMediaType | undefined {
  // Photos of telephones and cameras come in the same container, and no AI takes them.
  if (/^(?:hei|hev|mif|msf|avi|crx)/.test(brand)) return undefined
  if (extension === '.mov' || brand.startsWith('qt')) return 'video/quicktime'
  if (extension === '.m4a' || brand.startsWith('m4a')) return 'audio/mp4'
  if (extension === '.m4v' || brand.startsWith('m4v')) return 'video/x-m4v'
  return 'video/mp4'
}
