import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { noWorkspace, registerWaiting } from './waiting.ts'

export function registerLibraryChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  registerWaiting(register, shell, {
    'library.query': noWorkspace,
    'library.read': noWorkspace,
    'library.preview': noWorkspace,
    'library.thumbnail': () => ({ dataUrl: null }),
    'library.open': noWorkspace,
    'library.reveal': noWorkspace,
    'library.move': noWorkspace,
    'library.trash': noWorkspace,
    'library.retry': noWorkspace,
    'library.chooseSource': noWorkspace,
    'library.import.inspect': noWorkspace,
    'library.import.start': noWorkspace,
    'library.import.override': noWorkspace,
    'library.import.latest': noWorkspace,
    'library.import.cancel': noWorkspace,
    'library.import.resume': noWorkspace,
    'library.import.exceptions': noWorkspace,
    'library.import.undo': noWorkspace,
  })
}
