/*
 * Builds the archive in memory and turns a failure while collecting its bytes into a ProductError,
 * cancelled or internal depending on the signal.
 */
import { addAbortSignal, type Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { ZipFile } from 'yazl'
import { ProductError } from '../../errors/ProductError.ts'

/** Packs named files into the bytes of one ZIP archive, in their order. */
export async function compressDiagnostics(files: Map<string, Buffer>, signal: AbortSignal) {
  signal.throwIfAborted()
  const archive = new ZipFile()
  const output = addAbortSignal(signal, archive.outputStream as Readable)
  for (const [name, content] of files) archive.addBuffer(content, name, { compressionLevel: 6 })
  // Archive errors are not raised on the output stream; destroying it makes the pending buffer
  // call reject instead of waiting for an end.
  archive.on('error', (failure) => output.destroy(failure))
  archive.end()
  try {
    return await buffer(output)
  } catch (cause) {
    if (signal.aborted) {
      throw new ProductError('cancelled', 'Diagnostic export cancelled.', {}, { cause })
    }
    throw new ProductError('internal', 'Diagnostic compression failed.', {}, { cause })
  }
}
