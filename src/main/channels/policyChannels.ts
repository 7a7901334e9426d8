import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { noWorkspace, registerWaiting } from './waiting.ts'

export function registerPolicyChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  registerWaiting(register, shell, {
    'policy.get': noWorkspace,
    'policy.update': noWorkspace,
  })
}
