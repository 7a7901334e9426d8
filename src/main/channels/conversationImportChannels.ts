import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { inWorkspace, nothingToCancel, refuse, registerWaiting } from './waiting.ts'

const noImportSource = inWorkspace(refuse('not-found', 'Conversation import source not found'))

export function registerConversationImportChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  registerWaiting(register, shell, {
    'runtime.conversationImports.sources': () => [],
    'runtime.conversationImports.chooseTavExport': noImportSource,
    'runtime.conversationImports.chooseExport': noImportSource,
    'runtime.conversationImports.resolveLocator': noImportSource,
    'runtime.conversationImports.containers': noImportSource,
    'runtime.conversationImports.refresh': noImportSource,
    'runtime.conversationImports.list': noImportSource,
    'runtime.conversationImports.preview': noImportSource,
    'runtime.conversationImports.apply': noImportSource,
    'runtime.conversationImports.applyBatch': noImportSource,
    'runtime.conversationImports.cancelBatch': nothingToCancel,
    'runtime.conversationImports.undoBatch': inWorkspace(
      refuse('conflict', 'This import batch can no longer be undone'),
    ),
    'runtime.conversationImports.activity': inWorkspace(() => []),
  })
}
