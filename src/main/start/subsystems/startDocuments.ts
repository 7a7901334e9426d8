import { DocumentReader } from '../../../library/extraction/DocumentReader.ts'
import { OfficeTextExtractor } from '../../../library/extraction/OfficeTextExtractor.ts'
import type { Foundations } from '../../ApplicationServices.ts'

export type ApplicationDocuments = Awaited<ReturnType<typeof startDocuments>>

/** Reads the documents that the user brings. */
export async function startDocuments({ desktop, shutDown, userData }: Foundations) {
  const reader = new DocumentReader(desktop.services, userData('document-reader.json'))
  shutDown.onEnd(() => reader.dispose())
  return { reader, officeText: new OfficeTextExtractor(reader) }
}
