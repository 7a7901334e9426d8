import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { noWorkspace, registerWaiting } from './waiting.ts'

export function registerValueMetricChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  registerWaiting(register, shell, {
    'value-metrics.catalog': noWorkspace,
    'value-metrics.query': noWorkspace,
  })
}
