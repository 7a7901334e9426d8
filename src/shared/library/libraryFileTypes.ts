import type { LibraryContentKind } from '../records/library.ts'

const openXml = 'application/vnd.openxmlformats-officedocument'

const mediaTypes: Record<string, string> = {
  '.md': 'text/markdown',
  '.txt': 'text/plain',
  '.csv': 'text/csv',
  '.tsv': 'text/tab-separated-values',
  '.json': 'application/json',
  '.yaml': 'application/yaml',
  '.yml': 'application/yaml',
  '.xml': 'application/xml',
  '.html': 'text/html',
  '.htm': 'text/html',
  '.pdf': 'application/pdf',
  '.rtf': 'application/rtf',
  '.eml': 'message/rfc822',
  '.docx': `${openXml}.wordprocessingml.document`,
  '.xlsx': `${openXml}.spreadsheetml.sheet`,
  '.pptx': `${openXml}.presentationml.presentation`,
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.heic': 'image/heic',
  '.svg': 'image/svg+xml',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.m4a': 'audio/mp4',
  '.aac': 'audio/aac',
  '.flac': 'audio/flac',
  '.mp4': 'video/mp4',
  '.mov': 'video/quicktime',
  '.mkv': 'video/x-matroska',
  '.avi': 'video/x-msvideo',
  '.webm': 'video/webm',
  '.zip': 'application/zip',
  '.tar': 'application/x-tar',
  '.gz': 'application/gzip',
}

const kinds: Partial<Record<LibraryContentKind, string>> = {
  image: '.jpg .jpeg .png .gif .webp .heic .svg',
  audio: '.mp3 .wav .m4a .aac .flac',
  video: '.mp4 .mov .mkv .avi .webm',
  archive: '.zip .tar .gz .7z .rar',
  code: '.js .jsx .ts .tsx .py .rb .go .rs .java .kt .swift .c .cc .cpp .h .hpp .sql .sh .ps1 .bat',
  document: '.pdf .doc .docx .xls .xlsx .ppt .pptx .rtf .eml',
  text: '.md .mdx .txt .csv .tsv .json .jsonl .yaml .yml .xml .html .htm .css .log .ini .toml',
}

const kindOfExtension = new Map(
  Object.entries(kinds).flatMap(([kind, extensions]) =>
    extensions.split(' ').map((extension) => [extension, kind as LibraryContentKind]),
  ),
)

/** Windows and desktops run these, too, when they are opened. */
const scripts =
  '.appref-ms .chm .command .cpl .desktop .hta .jar .js .jse .lnk .msc .msp .pif .reg .run .scf .scr .url .vb .vbe .vbs .workflow .ws .wsf'

const executables = new Set('.app .bat .cmd .com .dll .exe .msi .pkg .ps1 .sh'.split(' '))

/** By the name alone: what the file really holds shows when it is read. */
export function mediaTypeForPath(path: string) {
  const extension = extensionOf(path)
  return Object.hasOwn(mediaTypes, extension) ? mediaTypes[extension]! : 'application/octet-stream'
}

export function contentKindForPath(path: string): LibraryContentKind {
  return kindOfExtension.get(extensionOf(path)) ?? 'opaque'
}

/** Such a file is kept, but nothing here may start it. */
export function isExecutablePath(path: string) {
  return executables.has(extensionOf(path))
}

/** Whether to open such a file could start a program instead of showing a document. */
export function mayStartProgram(path: string) {
  return isExecutablePath(path) || scripts.split(' ').includes(extensionOf(path))
}

/** From the last point of the file's name on, in small letters; empty for a name that begins with it. */
export function extensionOf(path: string) {
  const name = fileNameOf(path)
  const point = name.lastIndexOf('.')
  return point > 0 ? name.slice(point).toLowerCase() : ''
}

export function fileNameOf(path: string) {
  return path.slice(path.lastIndexOf('/') + 1)
}
