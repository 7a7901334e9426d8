/*
 * Checks one tool call against the kind of run and the user's current policy. The first broken
 * rule throws a `policy-blocked` error that names it, and a plain return means consent. The kind
 * of run comes first, then pauses and switches, so a call that breaks several rules hears only of
 * the earliest.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { WorkspacePolicy } from '../../shared/records/actionPolicy.ts'
import type { LocalToolName } from '../../shared/records/localTools.ts'
import type { ToolCallContext } from '../RuntimePorts.ts'

/** Whether this run may use the computer in this way, by what the user allows now. */
export function assertMayRun(
  tool: LocalToolName,
  { mode, requiredCapabilities }: ToolCallContext,
  { globalPaused, pausedCapabilities, localTools }: WorkspacePolicy,
) {
  // Whatever isn't a command counts as files, `file_undo` included.
  const capability = tool === 'command_execute' ? 'local.commands' : 'local.files'
  if (mode !== 'interactive' && mode !== 'routine') {
    refuse('Local tools are unavailable to isolated review runs')
  }
  // An interactive run needs no declaration; a routine must have named the capability, even where
  // the policy allows it.
  if (mode === 'routine' && !requiredCapabilities.includes(capability)) {
    refuse(`This routine does not declare ${capability}`)
  }
  if (mode === 'routine' && tool === 'file_show')
    refuse('File previews are available in chat only.')
  if (globalPaused) refuse('All autonomous actions are paused')
  if (!localTools.enabled) refuse('Local tools are disabled')
  if (pausedCapabilities.includes(capability)) refuse(`${capability} is paused`)
  if (capability === 'local.files' && !localTools.fileOperationsEnabled) {
    refuse('Local file operations are disabled')
  }
  if (capability === 'local.commands' && !localTools.commandExecutionEnabled) {
    refuse('Local command execution is disabled')
  }
}

function refuse(message: string): never {
  throw new ProductError('policy-blocked', message)
}
