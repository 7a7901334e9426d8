import { normalizeLibraryPath } from '../../library/libraryFileNames.ts'
import { sha256Hex } from '../sha256Hex.ts'

const longestPath = 900
const longestSegment = 180
/** A name may have 255 on a disk, and some are lengthened later, as when another file has it already. */
const mostSegmentBytes = 220

/** Where a file with this path in its own folder lands in the library, on any system. */
export function libraryDestinationPath(sourcePath: string) {
  const path = normalizeLibraryPath(sourcePath)
  const segments = path.split('/').map(escapeLibrarySegment)
  const joined = segments.join('/')
  if (joined.length <= longestPath) return joined
  const last = [...(segments.at(-1) || 'document')].slice(-160).join('')
  return [...segments.slice(0, 3), `_shortened_${shortHash(path)}`, last].join('/')
}

/** A name of a file or folder that each system accepts. */
export function escapeLibrarySegment(segment: string) {
  const isReserved = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i.test(segment)
  const escaped = segment
    .replaceAll('%', '%25')
    .replace(/[<>:|?*\\"]|[. ]+$/g, (signs) => [...signs].map(escapeSign).join(''))
  const name = isReserved ? `%5F${escaped}` : escaped
  return shorten(name, segment) || '%00'
}

function shorten(name: string, segment: string) {
  if (name.length <= longestSegment && Buffer.byteLength(name) <= mostSegmentBytes) return name
  const point = name.lastIndexOf('.')
  const extension = point > 0 && name.length - point <= 40 ? name.slice(point) : ''
  const mark = `_${shortHash(segment)}${extension}`
  let start = name.slice(0, Math.max(20, 155 - extension.length)).toWellFormed()
  while (Buffer.byteLength(start + mark) > mostSegmentBytes)
    start = [...start].slice(0, -1).join('')
  return start + mark
}

function escapeSign(sign: string) {
  return `%${sign.codePointAt(0)!.toString(16).toUpperCase()}`
}

function shortHash(text: string) {
  return sha256Hex(text).slice(0, 12)
}
