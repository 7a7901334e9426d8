/*
 * Passes dictation requests on to the shared dictation service and wraps its results in objects;
 * preparing and cancelling go by id, while a recording is handed over whole.
 */
import type { ApplicationServices } from '../ApplicationServices.ts'
import type { RegisterChannel } from './registerChannel.ts'

export function registerDictationChannels(
  register: RegisterChannel,
  { dictation }: Pick<ApplicationServices, 'dictation'>,
) {
  register('dictation.prepare', async ({ id }) => {
    await dictation.prepare(id)
    return { ready: true }
  })
  register('dictation.transcribe', async (recording) => ({
    text: await dictation.transcribe(recording),
  }))
  register('dictation.cancel', ({ id }) => ({ cancelled: dictation.cancel(id) }))
}
