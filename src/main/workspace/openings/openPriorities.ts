import type { PrioritiesEvidence, SetupPicture } from '../../../setup/SetupPicture.ts'

export interface WorkspacePriorities {
  /** Missing until there is such a service: the set-up then ends without priorities. */
  picture?: SetupPicture
  evidence?: PrioritiesEvidence
}

/** The picture of what matters now. Without it routines work with the memory alone. */
export async function openPriorities(): Promise<WorkspacePriorities> {
  return {}
}
