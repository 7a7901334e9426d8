/*
 * Decides from name, size and first bytes what a chosen file is, and builds either the line shown
 * to the user or the content for the model. Both ways go through the same inspection, so a file
 * that has changed since it was attached is judged again before it is read. The inspection tries
 * media first, then office formats, then plain text, and throws when none fits. Media is passed on
 * as base64 or by path, while office files and texts become UTF-8 text with a flag that tells
 * whether something was cut.
 */
import { readFile, stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import type { OfficeTextExtractor } from '../../library/extraction/OfficeTextExtractor.ts'
import { decodeText, isBinary } from '../../shared/documents/decodeText.ts'
import {
  assertOfficeSize,
  type OfficeFormat,
  officeFormatOf,
} from '../../shared/documents/officeFormats.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { readStart } from '../../shared/node/storage/readStart.ts'
import type { ContextAttachment } from '../../shared/records/runProfiles.ts'
import type { RunAttachment } from '../../shared/records/runRequests.ts'
import { type SniffedMediaType, sniffMediaType } from './sniffMediaType.ts'

type Presentation = ContextAttachment['presentation']
export type AttachmentContent = Pick<
  RunAttachment,
  'content' | 'mediaType' | 'encoding' | 'truncated'
>

/**
 * At most one of mediaType and officeFormat is set; with neither, the file is plain text.
 */
interface AttachableFile {
  size: number
  /** In lower case, with its dot. */
  extension: string
  /** Of pictures, recordings and PDFs. */
  mediaType?: SniffedMediaType
  officeFormat?: OfficeFormat
}

/**
 * The word beside each number goes into the error message, as in "10 MB document attachment
 * limit".
 */
const inlineLimit = [10_000_000, 'document'] as const
const byPathLimit = [250_000_000, 'media'] as const
const officeCharacters = 240_000
/**
 * Bytes, not letters: text in UTF-16 gives about 120,000 letters.
 */
const textBytes = 240_000

/** How the window shows the file. Refuses one that no AI could use. */
export async function describeFileAttachment(path: string) {
  const { size, extension, mediaType, officeFormat } = await inspectFile(path)
  // Asks in the same order as the inspection. What is neither media nor office is named by its
  // extension: "notes.md" is an "MD file", and a name without one is just a "File".
  const [kind, presentation] = mediaType
    ? describeMedia(mediaType)
    : officeFormat
      ? officeDescriptions[officeFormat]
      : [extension ? `${extension.slice(1).toUpperCase()} file` : 'File', 'text' as const]
  return { detail: `${kind} · ${sizeText(size)}`, presentation }
}

/** What the AI gets of the file, as it is now. */
export async function resolveFileAttachment(
  path: string,
  officeText: Pick<OfficeTextExtractor, 'extract'>,
): Promise<AttachmentContent> {
  const { size, mediaType, officeFormat } = await inspectFile(path)
  if (mediaType) {
    const media = { mediaType, truncated: false }
    // The content is the path and not the bytes, so whoever takes the attachment has to read the
    // file itself.
    if (isSentByPath(mediaType)) return { content: path, encoding: 'path', ...media }
    return { content: await readFile(path, 'base64'), encoding: 'base64', ...media }
  }
  if (officeFormat) {
    const { text, truncated } = await officeText.extract(path, officeCharacters)
    // The first line tells the model that this is extracted text and from which file, since layout
    // and pictures are not in it.
    const content = `Extracted ${formatNames[officeFormat]} text from ${basename(path)}.\n\n${text}`
    return { content, truncated, ...plainText }
  }
  // Reads no more than the start, so a log of many gigabytes costs little. The flag compares the
  // size on the disk: exactly 240,000 bytes still count as whole.
  const content = decodeText(await readStart(path, textBytes))
  return { content, truncated: size > textBytes, ...plainText }
}

export const plainText = { mediaType: 'text/plain', encoding: 'utf8' } as const

export function isTextFile(name: string) {
  const extension = extname(name).toLowerCase()
  // Names without an extension pass, such as "Makefile", and so does ".gitignore", for which
  // extname gives an empty string. The name alone is no proof of text, which is why the inspection
  // looks at the bytes as well.
  return extension === '' || textExtensions.has(extension)
}

/** In the decimal units that file managers use. */
export function sizeText(bytes: number) {
  // 1,500 bytes read "1.5 KB" and 12,340,000 read "12.3 MB".
  if (bytes < 1000) return `${bytes} B`
  if (bytes < 1_000_000) return `${(bytes / 1000).toFixed(1)} KB`
  return `${(bytes / 1_000_000).toFixed(1)} MB`
}

async function inspectFile(path: string): Promise<AttachableFile> {
  const name = basename(path)
  const extension = extname(path).toLowerCase()
  const { size } = await stat(path)
  const mediaType = await sniffMediaType(path, extension)
  if (mediaType) {
    // The limit follows from how the file travels, so this has to agree with the choice made when
    // it is resolved; both ask isSentByPath.
    const [limit, kind] = isSentByPath(mediaType) ? byPathLimit : inlineLimit
    if (size > limit) {
      const message = `${name} is larger than the ${limit / 1_000_000} MB ${kind} attachment limit.`
      throw new ProductError('validation-failed', message)
    }
    return { size, extension, mediaType }
  }
  const officeFormat = officeFormatOf(path)
  if (officeFormat) {
    assertOfficeSize(name, size)
    return { size, extension, officeFormat }
  }
  // Reached when the bytes showed no known media. The next check would refuse these names too, but
  // could not say that the content does not fit the name.
  if (mediaExtensions.has(extension)) {
    const message = `${name} does not contain a recognized ${extension.slice(1)} file payload.`
    throw new ProductError('unsupported', message)
  }
  // The name is checked first, so a file with a foreign extension is refused without being read.
  // Of the others the first 8192 bytes are enough to tell text from binary.
  if (!isTextFile(name) || isBinary(await readStart(path, 8192))) {
    throw new ProductError('unsupported', `${name} is not a supported document or media file.`)
  }
  return { size, extension }
}

/** Models take small pictures and PDFs in the message itself; anything else is a file to them. */
function isSentByPath(mediaType: SniffedMediaType) {
  return !inlineTypes.has(mediaType)
}

function describeMedia(mediaType: SniffedMediaType): [string, Presentation] {
  if (mediaType === 'application/pdf') return ['PDF document', 'pdf']
  if (mediaType.startsWith('audio/')) return ['Audio', 'audio']
  if (mediaType.startsWith('video/')) return ['Video', 'video']
  // A picture of a type that does not go inline is called a scan here, and gets the limit for
  // media.
  return [isSentByPath(mediaType) ? 'Scanned image' : 'Image', 'image']
}

const officeDescriptions: Record<OfficeFormat, [string, Presentation]> = {
  word: ['Word document', 'document'],
  spreadsheet: ['Excel workbook', 'spreadsheet'],
  presentation: ['PowerPoint presentation', 'presentation'],
  'rich-text': ['Rich-text document', 'document'],
  email: ['Email message', 'email'],
}

/**
 * Used in the middle of a sentence to the model, hence mostly in lower case; the names above are
 * for the window.
 */
const formatNames: Record<OfficeFormat, string> = {
  word: 'Word document',
  spreadsheet: 'spreadsheet',
  presentation: 'presentation',
  'rich-text': 'rich-text document',
  email: 'email',
}

/**
 * A type added here is sent as base64, and its limit drops from 250 MB to 10 MB.
 */
const inlineTypes = new Set<SniffedMediaType>([
  'image/jpeg',
  'image/png',
  'image/gif',
  'image/webp',
  'application/pdf',
])

/**
 * In lower case with the dot, as extname gives them after toLowerCase. An extension that is
 * missing here is refused unless media or office has claimed the file before.
 */
const textExtensions = new Set(
  `.md .txt .csv .tsv .json .jsonl .yaml .yml .xml .html .css .js .jsx .ts .tsx .py .sql .log`.split(
    ' ',
  ),
)

/** A file that is called so must hold such media. */
const mediaExtensions = new Set(
  `.jpg .jpeg .png .gif .webp .tif .tiff .bmp .pdf .mp3 .m4a .wav .aac .flac .ogg .oga .weba .mp4 .mov .m4v .webm .mpeg .mpg .avi`.split(
    ' ',
  ),
)
