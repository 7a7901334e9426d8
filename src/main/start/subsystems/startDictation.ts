/*
 * Makes the dictation service on the documents' transcriber and cancels dictation, without waiting
 * for it, at the application's end and whenever the main window reports 'pageLeft'.
 */
import { DictationService } from '../../../conversations/dictation/DictationService.ts'
import type { ApplicationServices } from '../../ApplicationServices.ts'

export type ApplicationDictation = DictationService

/** Writes down what the user says. */
export async function startDictation({
  shell,
  shutDown,
  documents,
}: Pick<ApplicationServices, 'documents' | 'shell' | 'shutDown'>) {
  const dictation = new DictationService(documents.transcriber)
  const cancel = () => void dictation.cancel()
  shutDown.onEnd(cancel)
  shutDown.onEnd(shell.notices.on('pageLeft', cancel))
  return dictation
}
