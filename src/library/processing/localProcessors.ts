/*
 * Wraps a text extractor and a speech transcriber as processors that the registry can choose from.
 * Each wrapper joins a descriptor, which tells what it takes, to a supports test, which decides,
 * and hands the work to the object it was given.
 */
import type { LocalTextExtractor } from '../extraction/LocalTextExtractor.ts'
import type { WhisperTranscriber } from '../transcription/WhisperTranscriber.ts'
import type { DocumentTextProcessor, TranscriptionProcessor } from './LibraryProcessorRegistry.ts'

/**
 * A prefix and not a whole type, so it is matched with startsWith.
 */
const officeTypes = 'application/vnd.openxmlformats-officedocument.'
const readableTypes = ['application/pdf', 'application/rtf', 'message/rfc822']

/** Reads text without any AI. */
export function textProcessor(extractor: LocalTextExtractor): DocumentTextProcessor {
  return {
    capability: {
      adapterId: 'local-deterministic-v1',
      capabilities: ['document.text'],
      mediaTypes: ['text/*', ...readableTypes, `${officeTypes}*`],
      maximumBytes: 64 * 1024 ** 2,
    },
    // One match is enough: application/json passes if its kind is code, and application/pdf passes
    // whatever its kind.
    supports: (mediaType, contentKind) =>
      ['text', 'code'].includes(contentKind) ||
      mediaType.startsWith('text/') ||
      mediaType.startsWith(officeTypes) ||
      readableTypes.includes(mediaType),
    extract: ({ item, path }) => extractor.extract({ item, path, unattended: true }),
  }
}

/** Writes speech down on this computer. */
export function speechProcessor(transcriber: WhisperTranscriber): TranscriptionProcessor {
  return {
    capability: {
      adapterId: 'packaged-whisper-base-v1',
      capabilities: ['media.transcribe'],
      mediaTypes: ['audio/*', 'video/*'],
      maximumBytes: null,
    },
    supports: (mediaType) => /^(?:audio|video)\//.test(mediaType),
    // Called through the transcriber, because a detached method would lose the object whose
    // private field it reads.
    available: () => transcriber.available(),
    transcribe: (input) => transcriber.transcribe(input),
  }
}
