import { buffer } from 'node:stream/consumers'
import { ZipFile } from 'yazl'

/** A Word document, workbook or presentation, from its parts by name. */
export function makeOfficeFile(parts: Record<string, string>) {
  const zip = new ZipFile()
  for (const [name, text] of Object.entries(parts)) zip.addBuffer(Buffer.from(text), name)
  zip.end()
  return buffer(zip.outputStream)
}
