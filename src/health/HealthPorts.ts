import type { ReviewDecisions } from '../routines/memory/reviews/ReviewDecisions.ts'
import type { TaskControls } from './maintenance/TaskControls.ts'

/** What the user decides about, so that routine work on the same can make way. */
export interface HealthChoice {
  workspaceId: string
  /** The run that has asked the user, if one has. */
  occurrenceId?: string
  /** The fingerprint of the finding. */
  targetId: string
}

/** What other subsystems give memory health, each as soon as it exists. */
export interface HealthPorts {
  /** Decides anew what is due, after each check. */
  scheduler?: { evidenceChanged(): void | Promise<void> }
  /** Hears of what the user decides before it is done, and may fail to stop it. */
  choices?: { beforeChoice(choice: HealthChoice): void | Promise<void> }
  /** Keeps what memory reviews leave to the user. Without it, no review runs. */
  decisions?: ReviewDecisions
  /** Changes tasks as the user has accepted. Without it, recommendations for tasks can't be applied. */
  tasks?: TaskControls
}
