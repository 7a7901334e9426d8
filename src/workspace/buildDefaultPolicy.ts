/*
 * Builds the policy from the shared defaults, with the workspace's own folder as the one
 * authorized root and no allowed recipients or domains.
 */
import { resolve } from 'node:path'
import {
  DefaultAuthorizedAccounts,
  DefaultConnectorAuthorities,
  DefaultEnabledCapabilities,
} from '../shared/node/accounts/defaultAuthorities.ts'
import { type WorkspacePolicy, workspacePolicySchema } from '../shared/records/actionPolicy.ts'

/** The standing authority with which a workspace begins in its folder. */
export function buildDefaultPolicy(workspace: string): WorkspacePolicy {
  // A relative path is resolved against the current directory of the process; validity starts at
  // the moment of the call.
  return workspacePolicySchema.parse({
    schemaVersion: 1,
    version: 'policy-1',
    authorizedRoots: [resolve(workspace)],
    authorizedAccounts: DefaultAuthorizedAccounts,
    enabledCapabilities: DefaultEnabledCapabilities,
    allowedRecipients: [],
    allowedDomains: [],
    connectorAuthorities: DefaultConnectorAuthorities,
    validFrom: new Date().toISOString(),
  })
}
