import { LocalToolArguments, type LocalToolName } from '../records/localTools.ts'
import type { RunRequest } from '../records/runRequests.ts'

const localTools = Object.keys(LocalToolArguments) as LocalToolName[]

/** The tools of the local computer that a run is offered, in the order of offering. */
export function localToolsForRun({
  mode = 'interactive',
  requiredCapabilities = [],
}: Pick<RunRequest, 'mode' | 'requiredCapabilities'>) {
  if (mode === 'interactive') return localTools
  if (mode !== 'routine') return []
  return localTools.filter((name) =>
    requiredCapabilities.includes(name === 'command_execute' ? 'local.commands' : 'local.files'),
  )
}
