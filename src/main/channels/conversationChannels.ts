import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { inWorkspace, noConversation, nothingToCancel, refuse, registerWaiting } from './waiting.ts'

export function registerConversationChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  registerWaiting(register, shell, {
    'runtime.conversations.list': inWorkspace(() => ({ items: [], total: 0, nextCursor: null })),
    'runtime.conversations.sidebar': inWorkspace(() => ({ pinned: [], recent: [] })),
    'runtime.conversations.cancelQuery': nothingToCancel,
    'runtime.conversations.promptHistory': inWorkspace(() => ({ items: [] })),
    'runtime.conversations.read': noConversation,
    'runtime.conversations.readState': noConversation,
    'runtime.conversations.rename': noConversation,
    'runtime.conversations.pin': noConversation,
    'runtime.conversations.archive': noConversation,
    'runtime.conversations.trash': noConversation,
    'runtime.conversations.restore': noConversation,
    'runtime.conversations.emptyTrash': inWorkspace(() => ({ deletedCount: 0 })),
    'runtime.conversations.exportCatalog': inWorkspace(() => []),
    'runtime.conversations.export': inWorkspace(
      refuse(
        'conflict',
        'Some selected conversations are no longer available. Refresh the list and try again.',
      ),
    ),
    'runtime.conversations.cancelExport': nothingToCancel,
  })
}
