import { AuthorityPolicyFile } from '../../../runtime/policy/AuthorityPolicyFile.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspacePolicy {
  authority: AuthorityPolicyFile
}

/** What an AI run may do. Without it no run begins. */
export async function openPolicy({ folder }: WorkspaceOpening): Promise<WorkspacePolicy> {
  return { authority: new AuthorityPolicyFile(folder) }
}
