import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { noEmail, registerWaiting } from './waiting.ts'

export function registerEmailChannels(register: RegisterChannel, { shell }: { shell: ShellState }) {
  registerWaiting(register, shell, {
    'email.triage.get': noEmail,
    'email.thread.get': noEmail,
    'email.thread.read': noEmail,
    'email.thread.dismiss': noEmail,
    'email.thread.open': noEmail,
    'email.draft.generate': noEmail,
    'email.draft.edit': noEmail,
    'email.draft.save': noEmail,
  })
}
