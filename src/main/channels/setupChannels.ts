import type { SetupDraftStore } from '../../setup/SetupDraftStore.ts'
import type { ShellState } from '../ShellState.ts'
import type { MakerService } from '../service/MakerService.ts'
import type { RegisterChannel } from './registerChannel.ts'

export interface SetupChannelNeeds {
  shell: ShellState
  setupDraft: SetupDraftStore
  service: Pick<MakerService, 'recordUsageEvent'>
}

export function registerSetupChannels(
  register: RegisterChannel,
  { shell, setupDraft, service }: SetupChannelNeeds,
) {
  const { workspace } = shell
  const reportStart = () =>
    service.recordUsageEvent({ name: 'setup.started', feature: 'setup', mode: 'interactive' })

  register('setup.draft.get', () => {
    reportStart()
    return setupDraft.read()
  })
  register('setup.draft.save', async (draft) => {
    await setupDraft.write(draft)
    return { saved: true }
  })

  register('setup.get', () => workspace.requireSetupJourney().state())
  register('setup.begin', async () => {
    const journey = await workspace.requireSetupJourney().begin()
    reportStart()
    return journey
  })
  register('setup.resume', () => workspace.requireSetupJourney().resume())
  register('setup.dismiss', () => workspace.requireSetupJourney().dismiss())
}
