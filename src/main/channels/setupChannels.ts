import type { SetupDraftStore } from '../../setup/SetupDraftStore.ts'
import type { MakerService } from '../maker/MakerService.ts'
import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { noEmail, noWorkspace, refuse, registerWaiting } from './waiting.ts'

const noSources = refuse('runtime-unavailable', 'Open your workspace to select sources.')

interface Needs {
  shell: ShellState
  setupDraft: SetupDraftStore
  maker: Pick<MakerService, 'recordUsageEvent'>
}

export function registerSetupChannels(
  register: RegisterChannel,
  { shell, setupDraft, maker }: Needs,
) {
  const { workspace } = shell
  const reportStart = () =>
    maker.recordUsageEvent({ name: 'setup.started', feature: 'setup', mode: 'interactive' })

  register('setup.draft.get', () => {
    reportStart()
    return setupDraft.read()
  })
  register('setup.draft.save', async (draft) => {
    await setupDraft.write(draft)
    return { saved: true }
  })

  register('setup.get', () => workspace.require('setup').journey.state())
  register('setup.begin', async () => {
    const journey = await workspace.require('setup').journey.begin()
    reportStart()
    return journey
  })
  register('setup.resume', () => workspace.require('setup').journey.resume())
  register('setup.dismiss', () => workspace.require('setup').journey.dismiss())

  registerWaiting(register, shell, {
    'setup.reminder.dismiss': noWorkspace,
    'setup.pause': noWorkspace,
    'setup.review.resume': noWorkspace,
    'setup.visit': noWorkspace,
    'setup.accounts.continue': noWorkspace,
    'setup.learning.start': noWorkspace,
    'setup.historyWindow.update': noWorkspace,
    'setup.job.retry': noWorkspace,
    'setup.partial': noWorkspace,
    'setup.handoff': noWorkspace,
    'setup.acknowledge': noWorkspace,
    'setup.tasks': noWorkspace,
    'setup.usage': noWorkspace,
    'setup.sources.list': noSources,
    'setup.sources.choose': noSources,
    'setup.sources.history': noSources,
    'setup.sources.remove': noSources,
    'setup.messages.accounts': noEmail,
    'setup.messages.search': noEmail,
    'setup.messages.add': noSources,
  })
}
