import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { noWorkspace, registerWaiting } from './waiting.ts'

export function registerBriefingChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  registerWaiting(register, shell, {
    'briefing.get': noWorkspace,
    'briefing.evidence': noWorkspace,
    'briefing.viewed': noWorkspace,
  })
}
