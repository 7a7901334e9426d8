import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { noRoutines, refuse, registerWaiting } from './waiting.ts'

const noCalendar = refuse('runtime-unavailable', 'Open a workspace to use Calendar.')

export function registerCalendarChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  registerWaiting(register, shell, {
    'calendar.get': noCalendar,
    'calendar.refresh': noRoutines,
    'calendar.open': noCalendar,
  })
}
