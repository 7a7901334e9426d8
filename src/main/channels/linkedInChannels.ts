import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { inWorkspace, noRoutines, refuse, registerWaiting } from './waiting.ts'

const noLinkedIn = inWorkspace(
  refuse('runtime-unavailable', 'Open a workspace to use LinkedIn Messages.'),
)
const noContentPulse = inWorkspace(
  refuse('runtime-unavailable', 'Open a workspace to use LinkedIn Diriruz Odero.'),
)

export function registerLinkedInChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  registerWaiting(register, shell, {
    'linkedin.get': noLinkedIn,
    'linkedin.status': noRoutines,
    'linkedin.configure': noLinkedIn,
    'linkedin.select': noLinkedIn,
    'linkedin.refresh': noRoutines,
    'linkedin.edit': noLinkedIn,
    'linkedin.open': noLinkedIn,
    'linkedin.content.get': noContentPulse,
    'linkedin.content.status': noRoutines,
    'linkedin.content.configure': noContentPulse,
    'linkedin.content.select': noContentPulse,
    'linkedin.content.refresh': noRoutines,
    'linkedin.content.clear': noContentPulse,
    'linkedin.content.export': noContentPulse,
    'linkedin.content.open': noContentPulse,
  })
}
