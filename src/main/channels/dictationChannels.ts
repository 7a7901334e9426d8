import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { nothingToCancel, refuse, registerWaiting } from './waiting.ts'

export function registerDictationChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  registerWaiting(register, shell, {
    'dictation.prepare': refuse(
      'runtime-unavailable',
      'Local speech recognition is unavailable. Reinstall Tavrin to restore it.',
    ),
    'dictation.transcribe': refuse('cancelled', 'Dictation expired. Record your message again.'),
    'dictation.cancel': nothingToCancel,
  })
}
