import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { defaultRunProfile, type RunProfile } from '../../shared/records/runProfiles.ts'

/** The AI account through which something is reached; another account has failures of its own. */
export interface DependencyRoute {
  workspaceId: string
  providerId: string
  connectionId: string
  accountScope: string
}

export function routeOfProfile(
  workspaceId: string,
  { providerId, connectionId = '', accountScope = '' }: RunProfile,
): DependencyRoute {
  return { workspaceId, providerId, connectionId, accountScope }
}

export function routeOfWork({
  workspaceId,
  providerId,
  expectedRevisions,
}: WorkRecord): DependencyRoute {
  const { runtimeConnection = '', runtimeAccount = '' } = expectedRevisions
  return { workspaceId, providerId, connectionId: runtimeConnection, accountScope: runtimeAccount }
}

/** The profile with which a work was admitted. */
export function profileOfWork(work: WorkRecord): RunProfile {
  const { providerId, connectionId, accountScope } = routeOfWork(work)
  return {
    ...defaultRunProfile(providerId),
    ...(connectionId && { connectionId }),
    ...(accountScope && { accountScope }),
  }
}

/** The name under which the failures of an AI account are gathered. */
export function runtimeDependencyKey(
  { workspaceId, providerId, connectionId, accountScope }: DependencyRoute,
  isAuthorization = false,
) {
  const runtime = [workspaceId, providerId, connectionId, accountScope, 'runtime', null]
  return sha256Hex(JSON.stringify(isAuthorization ? [...runtime, 'authorization'] : runtime))
}

/**
 * The name under which all failures of one source are gathered. `scope` is an `accountScope`,
 * `discovery`, or what else of the resource has failed; missing access has a name of its own.
 */
export function sourceDependencyKey(
  { workspaceId, providerId, connectionId, accountScope }: DependencyRoute,
  resource: string,
  scope: string,
  isAuthorization = false,
) {
  const source = [workspaceId, providerId, connectionId, accountScope, 'source', resource, scope]
  return sha256Hex(JSON.stringify(isAuthorization ? [...source, 'authorization'] : source))
}

/** An external account within a dependency's name. */
export function accountScope(accountId: string) {
  return `account:${sha256Hex(accountId)}`
}

export function incidentId(workspaceId: string, dependencyKey: string) {
  return `${workspaceId}:${dependencyKey}`
}
