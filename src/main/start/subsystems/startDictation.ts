import { join } from 'node:path'
import { DictationService } from '../../../conversations/dictation/DictationService.ts'
import { WhisperTranscriber } from '../../../library/transcription/WhisperTranscriber.ts'
import type { Foundations } from '../../ApplicationServices.ts'

export type ApplicationDictation = DictationService

/** Writes down what the user says. */
export async function startDictation({ desktop, shell, shutDown }: Foundations) {
  const packaged = join(desktop.application.folders.resources, 'transcription')
  const programs = process.env.TAVRIN_TRANSCRIPTION ?? packaged
  const dictation = new DictationService(new WhisperTranscriber(programs))
  const cancel = () => void dictation.cancel()
  shutDown.onEnd(cancel)
  shutDown.onEnd(shell.notices.on('pageLeft', cancel))
  return dictation
}
