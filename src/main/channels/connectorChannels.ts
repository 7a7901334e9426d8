import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { noWorkspace, registerWaiting } from './waiting.ts'

export function registerConnectorChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  registerWaiting(register, shell, {
    'connectors.status': noWorkspace,
    'connectors.catalog': noWorkspace,
    'connectors.authority.update': noWorkspace,
    'connectors.account.preference.update': noWorkspace,
  })
}
