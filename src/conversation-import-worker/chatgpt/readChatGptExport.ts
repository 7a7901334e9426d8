/*
 * Yields the JSON texts of a chosen export: one for a JSON file, or one for each matching entry of
 * a ZIP. The path's type and size are checked before anything is opened. In a ZIP all names are
 * gone through first, so an ambiguous export is refused before its first text is yielded; the
 * entries are then read one at a time as the consumer asks for them.
 */
import { lstat, readFile } from 'node:fs/promises'
import { extname } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { promisify } from 'node:util'
import { crc32, inflateRaw } from 'node:zlib'
import { type Entry, openPromise, type ZipFile } from 'yauzl'
import { ProductError, type ProductErrorCode } from '../../shared/errors/ProductError.ts'

const maximumZipBytes = 1024 ** 3
const maximumTextBytes = 128 * 1024 ** 2
const maximumEntries = 100_000

/**
 * The texts of an export that hold conversations, one by one. Since 2026 a large one has them in several
 * files, each of which may be as large as the one was.
 */
export async function* readChatGptExport(path: string) {
  // Unlike stat, lstat doesn't follow a link, so a link is refused. A missing file gives null and
  // the same message.
  const stats = await lstat(path).catch(() => null)
  const type = extname(path).toLowerCase()
  if (!stats?.isFile() || !['.json', '.zip'].includes(type)) {
    throw refusal('Choose a ChatGPT export ZIP or JSON file.')
  }
  // A ZIP may be larger because it also holds other files. Its conversation entries are measured
  // against the text limit later.
  if (stats.size > (type === '.zip' ? maximumZipBytes : maximumTextBytes)) {
    throw refusal(
      'This export is too large. Use an export up to 1 GiB with conversations.json up to 128 MiB.',
    )
  }
  if (type === '.zip') {
    yield* readZip(path)
    return
  }
  const bytes = await readFile(path)
  // A different length means that the file was written to after its size had been checked.
  if (bytes.length !== stats.size) {
    throw refusal(
      'The selected export changed while it was being read. Choose it again.',
      'conflict',
    )
  }
  yield decoder.decode(bytes)
}

/**
 * Replaces invalid UTF-8 instead of throwing. It can be shared because each call decodes a
 * complete text.
 */
const decoder = new TextDecoder()
const inflate = promisify(inflateRaw)

async function* readZip(path: string) {
  // Names are only compared, so the strange name of an attached file must not end the reading.
  const options = { decodeStrings: false, validateEntrySizes: false, autoClose: false }
  const zip = await openPromise(path, options).catch((cause) => {
    throw incomplete(cause)
  })
  try {
    const entries = await findConversations(zip)
    if (entries.size === 0) throw incomplete()
    for (const entry of entries.values()) yield decoder.decode(await readEntry(zip, entry))
  } finally {
    // Needed because closing automatically is turned off. It also runs when the consumer stops
    // early, for example because a text isn't valid JSON.
    zip.close()
  }
}

async function findConversations(zip: ZipFile) {
  if (zip.entryCount > maximumEntries) throw refusal('This export contains too many files.')
  const entries = new Map<string, Entry>()
  for await (const entry of zip.eachEntry()) {
    // With string decoding off the name is a buffer, and backslashes aren't normalized, so both
    // separators are split on. From 'a/conversations.json' only the last part remains.
    const name = String(entry.fileName).split(/[\\/]/).at(-1)!
    if (!/^conversations(-\d+)?\.json$/.test(name)) continue
    // Entries are keyed without their folder, so the same name in folders a and b collides, while
    // differently numbered files go together.
    if (entries.has(name)) {
      throw refusal(
        'This ZIP contains multiple conversation exports. Choose one conversations.json file instead.',
      )
    }
    entries.set(name, entry)
  }
  return entries
}

async function readEntry(zip: ZipFile, entry: Entry) {
  // Both sizes are only what the ZIP declares, but they bound the buffers below: the stored bytes
  // are gathered whole, and the output is limited to the declared size.
  if (Math.max(entry.uncompressedSize, entry.compressedSize) > maximumTextBytes) {
    throw refusal('The conversations in this export exceed 128 MiB.')
  }
  if (!entry.canDecodeFileData()) {
    throw refusal(
      'This ZIP compression format is unsupported. Choose conversations.json instead.',
      'unsupported',
    )
  }
  try {
    // Takes the raw bytes, since inflating is done below with its own limit on the output.
    const stored = await buffer(await zip.openReadStreamPromise(entry, { decodeFileData: false }))
    // In one piece, which takes half the time. It can hold more than it declares.
    const size = Math.max(entry.uncompressedSize, 64)
    // The lower bound of 64 is the smallest chunk size that zlib accepts. Output beyond the limit
    // makes inflating fail.
    const options = { chunkSize: size, maxOutputLength: size }
    // Method 0 means that the entry is stored without compression, so its bytes are used as they
    // are.
    const bytes = entry.compressionMethod === 0 ? stored : await inflate(stored, options)
    // Size validation is off, so this checksum is what notices altered or missing bytes. The error
    // is caught just below and becomes the cause of the refusal.
    if (crc32(bytes) !== entry.crc32) throw new Error('The entry is damaged.')
    return bytes
  } catch (cause) {
    throw refusal('The ChatGPT export ZIP could not be decompressed.', undefined, cause)
  }
}

function incomplete(cause?: unknown) {
  return refusal('This ZIP does not contain a complete conversations.json file.', undefined, cause)
}

/**
 * Callers with a cause but no special code pass undefined, which selects the default code.
 */
function refusal(message: string, code: ProductErrorCode = 'validation-failed', cause?: unknown) {
  return new ProductError(code, message, {}, { cause })
}
