import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { ExternalAccount } from '../../shared/records/externalAccounts.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { profileOfWork } from './dependencyKeys.ts'
import { accountScopeOf, failureScope } from './failureScope.ts'
import { remember } from './remember.ts'
import { isSourceReady, routesOf, type SourceCatalog } from './sourceHealth.ts'
import {
  dependencyResource,
  isRuntimeOnlyFailure,
  matchingExternalAccounts,
  recordedProblem,
  sourceAccessOf,
} from './workDependencies.ts'

interface Needs {
  /** Whether Tavrin knows the connection to an AI at all. */
  isConnected(profile: RunProfile): boolean
  /** The AI account that the user has chosen for a connection. */
  selectedAccount(profile: RunProfile): Promise<{ accountScope: string; selectedAt: string } | null>
  /** The connectors and accounts as they are known, without asking anybody. */
  catalog(profile: RunProfile): Promise<SourceCatalog>
  /** The LinkedIn account that the user has chosen. */
  linkedInAccount?(): Promise<string | null>
}

export interface AccessInspection {
  /** Another one whenever the user has changed anything that the work needs. */
  revision: string
  isAllowed: boolean
  /** Why nobody needs the work any more, whatever is tried. */
  obsolete?: 'runtime-account' | 'source'
}

/** Tells from the settings, without asking anybody, whether the user lets a failed work go on. */
export class AccessInspector {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** For a look at many works, which mostly rest on the same. */
  forManyWorks() {
    const { selectedAccount, catalog } = this.#needs
    return new AccessInspector({
      ...this.#needs,
      selectedAccount: rememberForProfile(selectedAccount),
      catalog: rememberForProfile(catalog),
    })
  }

  async inspect(work: WorkRecord): Promise<AccessInspection> {
    const profile = profileOfWork(work)
    const resource = isRuntimeOnlyFailure(work) ? null : dependencyResource(work)
    const catalog = resource ? await this.#needs.catalog(profile) : noSources
    const selected = await this.#needs.selectedAccount(profile)
    const linkedInAccount = work.routineId.startsWith('linkedin-')
      ? await this.#needs.linkedInAccount?.()
      : undefined
    const accounts = resource ? matchingExternalAccounts(work, catalog) : []
    const isConnected = this.#needs.isConnected(profile)

    const { linkedInAccount: expected } = work.expectedRevisions
    const isOtherLinkedIn =
      linkedInAccount !== undefined &&
      expected !== undefined &&
      (linkedInAccount ?? '') !== expected
    const obsolete = isOtherAccount(work, selected)
      ? 'runtime-account'
      : isOtherLinkedIn || isWithdrawn(work, accounts)
        ? 'source'
        : undefined
    const isReachable = resource ? isSourceReady(catalog, work) : isOfRuntime(work)
    const seen = [
      profile.providerId,
      profile.connectionId ?? '',
      profile.accountScope ?? '',
      isConnected,
      selected,
      linkedInAccount ?? null,
      accounts.map((account) => describe(work, account)),
      resource === 'browser-research' ? catalog.entries : [],
    ]
    return {
      revision: sha256Hex(JSON.stringify(seen)),
      isAllowed: !obsolete && isConnected && isReachable,
      ...(obsolete && { obsolete }),
    }
  }
}

function rememberForProfile<Value>(read: (profile: RunProfile) => Promise<Value>) {
  const readOnce = remember((profile) => read(JSON.parse(profile)))
  return (profile: RunProfile) => readOnce(JSON.stringify(profile))
}

const noSources: SourceCatalog = { accounts: [], entries: [] }

/**
 * Whether the user has gone over to another AI account since the failure. A work that was admitted
 * while nobody was signed in has none that it could have left.
 */
function isOtherAccount(
  { expectedRevisions, checkpoint, admittedAt }: WorkRecord,
  selected: { accountScope: string; selectedAt: string } | null,
) {
  const { runtimeAccount } = expectedRevisions
  if (!selected || !runtimeAccount || selected.accountScope === runtimeAccount) return false
  const { firstSeen } = checkpoint
  const failedAt = typeof firstSeen === 'string' ? firstSeen : admittedAt
  return Date.parse(selected.selectedAt) >= Date.parse(failedAt)
}

/** Whether every account that the failed work has read was taken away, or is somebody else's now. */
function isWithdrawn(work: WorkRecord, accounts: ExternalAccount[]) {
  const problem = recordedProblem(work)
  if (!problem || problem.code === 'ai-unavailable' || !accounts.length) return false
  if (work.routineId.startsWith('linkedin-') || failureScope(work, problem) === null) return false
  const owner = sourceAccessOf(work)?.identityRevision
  return accounts.every((account) => {
    const { identityRevisionHash: current } = account
    if (owner && current && current !== owner) return true
    const routes = routesOf(work, account)
    const isOff = routes.every(({ enabled, readEnabled }) => !enabled || !readEnabled)
    return !account.included || (routes.length > 0 && isOff)
  })
}

/** Whether only the AI is missing to a work without sources. */
function isOfRuntime(work: WorkRecord) {
  return (
    isRuntimeOnlyFailure(work) ||
    (accountScopeOf(work) === null && work.checkpoint.recoveryProblemCode === 'ai-unavailable')
  )
}

function describe(work: WorkRecord, account: ExternalAccount) {
  const { externalAccountId, identityRevisionHash, identityState, included } = account
  return [
    externalAccountId,
    identityRevisionHash,
    identityState,
    included,
    routesOf(work, account).map((route) => [
      route.connectorId,
      route.enabled,
      route.readEnabled,
      route.connectionState,
      route.availableInSession,
    ]),
  ]
}
