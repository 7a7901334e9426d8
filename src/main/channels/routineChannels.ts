import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { noRoutines, noWorkspace, refuse, registerWaiting } from './waiting.ts'

const noHistory = refuse('runtime-unavailable', 'Open a workspace first.')

export function registerRoutineChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  const { workspace } = shell
  register('routines.storage.status', () => workspace.require('routines').gates.read())
  register('routines.storage.recheck', () => workspace.require('routines').gates.recheck())

  registerWaiting(register, shell, {
    'routines.overview': noRoutines,
    'routines.queue': noRoutines,
    'routines.preference.update': noRoutines,
    'routines.runNow': noRoutines,
    'routines.retry': noRoutines,
    'routines.cancel': noRoutines,
    'routines.occurrence': noWorkspace,
    'routines.issue.dismiss': noWorkspace,
    'routines.tracking.reset': noRoutines,
    'routines.history': noWorkspace,
    'routines.history.inspect': noHistory,
    'routines.history.undo': noHistory,
    'routines.history.clear': noWorkspace,
    'routines.decisions': noRoutines,
    'routines.decision.resolve': noWorkspace,
    'routines.decision.undo': noWorkspace,
    'routines.decision.refresh': noWorkspace,
    'routines.decisions.prepare': noRoutines,
    'routines.decisions.apply': noWorkspace,
    'routines.decisions.undo': noWorkspace,
  })
}
