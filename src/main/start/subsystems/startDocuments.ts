import { join } from 'node:path'
import { DocumentReader } from '../../../library/extraction/DocumentReader.ts'
import { OfficeTextExtractor } from '../../../library/extraction/OfficeTextExtractor.ts'
import { WhisperTranscriber } from '../../../library/transcription/WhisperTranscriber.ts'
import type { Foundations } from '../../ApplicationServices.ts'

export type ApplicationDocuments = Awaited<ReturnType<typeof startDocuments>>

/** Reads the documents that the user brings, and writes down what recordings say. */
export async function startDocuments({ desktop, shutDown, userData }: Foundations) {
  const reader = new DocumentReader(desktop.services, userData('document-reader.json'))
  shutDown.onEnd(() => reader.dispose())
  const packaged = join(desktop.application.folders.resources, 'transcription')
  const transcriber = new WhisperTranscriber(process.env.TAVRIN_TRANSCRIPTION ?? packaged)
  return { reader, officeText: new OfficeTextExtractor(reader), transcriber }
}
