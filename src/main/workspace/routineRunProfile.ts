import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import type { ShellState } from '../ShellState.ts'

/** The AI that does this routine's work: what it has read is shown, whichever AI the user talks with. */
export async function routineRunProfile(
  { workspace, aiDefaults }: Pick<ShellState, 'workspace' | 'aiDefaults'>,
  routineId: RoutineId,
) {
  // What is stored can be shown also while routines can't run.
  const preferences = await workspace.opening?.services.routines?.scheduler
    .preferences()
    .catch((failure) => diagnostics.capture('routine.failed', failure))
  const own = preferences?.find((preference) => preference.routineId === routineId)
  return own?.runProfile ?? aiDefaults.backgroundProfile
}
