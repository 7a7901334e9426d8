/*
 * Serves the window's requests for the daily briefing by passing them to the briefing of the open
 * workspace. That is looked up for each request, so none holds on to a workspace that has been
 * closed. Reporting a view also records its use and counts it.
 */
import type { MakerService } from '../maker/MakerService.ts'
import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'

interface Needs {
  shell: ShellState
  maker: Pick<MakerService, 'recordUsageEvent'>
}

export function registerBriefingChannels(register: RegisterChannel, { shell, maker }: Needs) {
  const briefing = () => shell.workspace.require('briefing')

  register('briefing.get', ({ localDate }) => briefing().service.get(localDate))
  register('briefing.evidence', ({ localDate, evidenceId }) =>
    briefing().service.evidenceDetail(localDate, evidenceId),
  )
  register('briefing.viewed', async ({ localDate, revision }) => {
    const { service, countView } = briefing()
    const { snapshot } = await service.get(localDate)
    // Another one has come since: the user hasn't seen that.
    if (snapshot?.revision !== revision) return { recorded: false }
    if (snapshot.status === 'completed') {
      const feature = { feature: 'briefings.daily', mode: 'interactive' } as const
      maker.recordUsageEvent({ name: 'result.viewed', ...feature })
    }
    // Where there is no `countView`, the optional call skips `isWhole` as well, and the answer is
    // `recorded: false`.
    return { recorded: countView?.(snapshot, await service.isWhole(snapshot)) ?? false }
  })
}
