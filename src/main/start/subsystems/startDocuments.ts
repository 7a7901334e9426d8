import { join } from 'node:path'
import { DocumentReader } from '../../../library/extraction/DocumentReader.ts'
import { OfficeTextExtractor } from '../../../library/extraction/OfficeTextExtractor.ts'
import { WhisperTranscriber } from '../../../library/transcription/WhisperTranscriber.ts'
import type { Foundations } from '../../ApplicationServices.ts'

export type ApplicationDocuments = Awaited<ReturnType<typeof startDocuments>>

/** Reads the documents that the user brings, and writes down what recordings say. */
export async function startDocuments({ desktop, shutDown, userData }: Foundations) {
  const openReader = (name: string) => {
    const reader = new DocumentReader(desktop.services, userData(name))
    shutDown.onEnd(() => reader.dispose())
    return reader
  }
  const reader = openReader('document-reader.json')
  const packaged = join(desktop.application.folders.resources, 'transcription')
  const transcriber = new WhisperTranscriber(process.env.TAVRIN_TRANSCRIPTION ?? packaged)
  return {
    reader,
    /** The user waits for no document of the library, which may be thousands, and some damaged. */
    libraryReader: openReader('library-reader.json'),
    officeText: new OfficeTextExtractor(reader),
    transcriber,
  }
}
