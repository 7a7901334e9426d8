import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { inWorkspace, noWorkspace, refuse, registerWaiting } from './waiting.ts'

/** The user's own choices are recorded with the routines before anything is changed. */
const noManualChoices = inWorkspace(refuse('runtime-unavailable', 'Local routines are not ready.'))

export function registerHealthChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  registerWaiting(register, shell, {
    'health.current': noWorkspace,
    'health.run': noWorkspace,
    'health.cancel': noWorkspace,
    'health.query': noWorkspace,
    'health.finding': noWorkspace,
    'health.subject': noWorkspace,
    'health.cleanup': noWorkspace,
    'health.repair': noManualChoices,
    'health.resolve': noManualChoices,
    'health.repairs': noWorkspace,
    'health.undoRepair': noWorkspace,
    'health.adjudicate': noManualChoices,
    'health.exceptions': noWorkspace,
    'health.exception.create': noManualChoices,
    'health.exception.remove': noManualChoices,
    'health.export': noWorkspace,
    'health.exportPreview': noWorkspace,
    'health.assertions': noWorkspace,
    'health.activity': noWorkspace,
  })
}
