import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { noRoutines, refuse, registerWaiting } from './waiting.ts'

const noPriorities = refuse('runtime-unavailable', 'Open your workspace to prepare your day.')

export function registerWorkingPictureChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  registerWaiting(register, shell, {
    'workingPicture.get': noPriorities,
    'workingPicture.evidence': noPriorities,
    'workingPicture.context': noPriorities,
    'workingPicture.addContext': noPriorities,
    'workingPicture.addPriority': noPriorities,
    'workingPicture.edit': noPriorities,
    'workingPicture.refresh': noRoutines,
  })
}
