import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { inWorkspace, noAi, noConversation, refuse, registerWaiting } from './waiting.ts'

const noQueuedMessage = inWorkspace(refuse('not-found', 'Queued message not found'))

export function registerRuntimeChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  registerWaiting(register, shell, {
    'runtime.start': inWorkspace(noAi),
    'runtime.activeRuns': inWorkspace(() => ({ runs: [], capacity: 1 })),
    'runtime.cancel': inWorkspace(refuse('not-found', 'Active conversation run not found')),
    'runtime.interaction.respond': inWorkspace(
      refuse('not-found', 'Active conversation not found.'),
    ),
    'runtime.queue.list': inWorkspace(() => ({ turns: [] })),
    'runtime.queue.enqueue': noConversation,
    'runtime.queue.update': noQueuedMessage,
    'runtime.queue.remove': inWorkspace(() => ({ removed: false })),
    'runtime.queue.guide': noQueuedMessage,
    'runtime.queue.runNext': inWorkspace(refuse('not-found', 'No queued message to run')),
  })
}
