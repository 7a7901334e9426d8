import type { RoutineProfiles } from '../../../runtime/profiles/AiProfileDefaults.ts'

export interface WorkspaceRoutines {
  scheduler?: RoutineScheduler
}

/** Runs the routines of the open workspace. */
export interface RoutineScheduler extends RoutineProfiles {
  start(): Promise<void>
  /** Begins no further routine, and resolves when those under way have ended. */
  quiesce(): Promise<void>
}

/** Comes last, for routines use everything else. Without it nothing happens by itself. */
export async function openRoutines(): Promise<WorkspaceRoutines> {
  return {}
}
