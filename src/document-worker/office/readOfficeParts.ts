import { buffer } from 'node:stream/consumers'
import { type Entry, fromBufferPromise } from 'yauzl'
import { ProductError } from '../../shared/errors/ProductError.ts'

const maximumEntries = 2000
const maximumBytes = 40_000_000

/** The wanted files of an Office archive as texts, in the natural order of their names. */
export async function readOfficeParts(archive: Buffer, wanted: RegExp) {
  try {
    const zip = await fromBufferPromise(archive)
    if (zip.entryCount > maximumEntries) throw tooLarge()
    const entries: Entry[] = []
    for await (const entry of zip.eachEntry()) if (wanted.test(entry.fileName)) entries.push(entry)
    // Decided by what they declare; a file that holds more fails while it is read.
    const bytes = entries.reduce((sum, { uncompressedSize }) => sum + uncompressedSize, 0)
    if (bytes > maximumBytes) throw tooLarge()

    const parts = new Map<string, string>()
    entries.sort((a, b) => naturalOrder.compare(a.fileName, b.fileName))
    for (const entry of entries) {
      parts.set(entry.fileName, String(await buffer(await zip.openReadStreamPromise(entry))))
    }
    return parts
  } catch (cause) {
    if (cause instanceof ProductError) throw cause
    const reason = (cause instanceof Error && cause.message) || 'invalid archive'
    const message = `The office document could not be opened: ${reason.replace(/\.+$/, '')}.`
    throw new ProductError('validation-failed', message, {}, { cause })
  }
}

const naturalOrder = new Intl.Collator('en', { numeric: true })

export function tooLarge() {
  const message = 'The office document expands beyond the safe inspection limit.'
  return new ProductError('validation-failed', message)
}
