import type { WorkspaceOpening } from './WorkspaceOpening.ts'

/** What routines may do. The pause from the tray holds for whatever workspace is open. */
export async function readRoutinePolicy(opening: WorkspaceOpening) {
  const policy = await opening.require('policy').authority.readPolicy()
  const isPausedHere = opening.application.residentMode()?.routinesPaused === true
  return { ...policy, globalPaused: policy.globalPaused || isPausedHere }
}
