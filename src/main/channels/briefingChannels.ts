import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { noWorkspace, registerWaiting } from './waiting.ts'

export function registerBriefingChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  const briefing = () => shell.workspace.require('briefing').service

  register('briefing.get', ({ localDate }) => briefing().get(localDate))
  register('briefing.evidence', ({ localDate, evidenceId }) =>
    briefing().evidenceDetail(localDate, evidenceId),
  )
  registerWaiting(register, shell, { 'briefing.viewed': noWorkspace })
}
