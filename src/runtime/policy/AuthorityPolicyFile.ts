import { join } from 'node:path'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { EvidenceUnavailableError } from '../../shared/errors/storageErrors.ts'
import { policyFile, productFolder } from '../../shared/memory/workspaceLayout.ts'
import {
  DefaultAuthorizedAccounts,
  DefaultConnectorAuthorities,
  DefaultEnabledCapabilities,
} from '../../shared/node/accounts/defaultAuthorities.ts'
import { isDamage, RecordFile } from '../../shared/node/storage/RecordFile.ts'
import { watchStorageOperation } from '../../shared/node/storage/watchStorageOperation.ts'
import {
  type ConnectorAuthority,
  type WorkspacePolicy,
  workspacePolicySchema,
} from '../../shared/records/actionPolicy.ts'
import { grantedRights, withoutGrantedRights } from './grantedRights.ts'

/** What the user changes in the settings, apart from the switches of single connectors. */
type PolicyChange = Pick<
  WorkspacePolicy,
  | 'allowedRecipients'
  | 'allowedDomains'
  | 'communicationDailyLimit'
  | 'calendarMutationDailyLimit'
  | 'globalPaused'
  | 'memoryMaintenance'
  | 'localTools'
>

const storedPolicySchema = workspacePolicySchema.extend({
  // Only a policy from before these switches gets them; a user's empty list stays empty.
  connectorAuthorities: workspacePolicySchema.shape.connectorAuthorities
    .unwrap()
    .default(() => [...DefaultConnectorAuthorities]),
})

/** The rights that this user has set, on this computer. */
export interface OwnRights {
  includes(policy: WorkspacePolicy): boolean
  add(policy: WorkspacePolicy): Promise<void>
}

/**
 * What the user allows in one workspace. A workspace or backup of somebody else brings a file of its
 * own: what that allows doesn't count until this user allows it. A missing or damaged file fails everybody who asks: the
 * defaults would allow again what the user has forbidden.
 */
export class AuthorityPolicyFile {
  #folder: string
  #file: RecordFile<typeof storedPolicySchema>
  #ownRights: OwnRights | undefined
  #latest: WorkspacePolicy | null = null
  #isLimited = false

  constructor(workspace: string, ownRights?: OwnRights) {
    this.#folder = workspace
    this.#ownRights = ownRights
    this.#file = new RecordFile(join(workspace, productFolder, policyFile), storedPolicySchema)
  }

  async readPolicy() {
    const stored = await watchStorageOperation('policy-read', () => this.#read())
    return this.#adopt(stored)
  }

  /** Whether the file allows something that this user has not allowed here. */
  async hasForeignRights() {
    await this.readPolicy()
    return this.#isLimited
  }

  /** The policy as last read or written, for those who can't wait for the file. */
  policySnapshot() {
    return structuredClone(this.#latest)
  }

  updatePolicy(change: PolicyChange) {
    return this.#update((policy) => ({
      ...policy,
      ...change,
      allowedRecipients: normalNames(change.allowedRecipients),
      allowedDomains: normalNames(change.allowedDomains.map((name) => name.replace(/^\s*@/, ''))),
    }))
  }

  updateConnectorAuthority(given: ConnectorAuthority) {
    // The browser can't be used for changes without reading what it shows.
    const needsReading = given.connectorId === 'browser-research' && given.writeEnabled
    const authority = needsReading ? { ...given, enabled: true, readEnabled: true } : given
    return this.#update((policy) => {
      const others = policy.connectorAuthorities.filter(
        ({ connectorId }) => connectorId !== authority.connectorId,
      )
      return { ...policy, connectorAuthorities: [...others, authority] }
    })
  }

  async #update(change: (policy: WorkspacePolicy) => WorkspacePolicy) {
    const now = new Date()
    const stored = await this.#file.update(async (stored) => {
      const changed = {
        ...change(this.#renew(stored)),
        version: `policy-${now.getTime()}`,
        validFrom: now.toISOString(),
      }
      await this.#ownRights?.add(changed)
      return changed
    })
    return this.#adopt(stored)
  }

  /** Mail, routines and settings all show why this fails, and nobody can act on what a parser says. */
  async #read() {
    try {
      return await this.#file.read()
    } catch (cause) {
      if (!isDamage(cause)) throw cause
      const message = `The workspace’s file ${productFolder}/${policyFile} is damaged. Restore it from a backup.`
      throw new ProductError('internal', message, {}, { cause })
    }
  }

  #adopt(stored: WorkspacePolicy | undefined) {
    this.#latest = this.#renew(stored)
    return structuredClone(this.#latest)
  }

  /** The policy as it counts today, here: older releases and other folders wrote some of it. */
  #renew(given: WorkspacePolicy | undefined): WorkspacePolicy {
    if (!given) throw new EvidenceUnavailableError('storage-unavailable')
    this.#isLimited = grantedRights(given).length > 0 && this.#ownRights?.includes(given) === false
    const stored = this.#isLimited ? withoutGrantedRights(given) : given
    const { authorizedRoots, authorizedAccounts, enabledCapabilities } = stored
    return {
      ...stored,
      // The first folder stands for the workspace itself. In a moved or restored one it still names
      // the old place, which this workspace has no right to.
      authorizedRoots: authorizedRoots.map((root, index) => (index === 0 ? this.#folder : root)),
      authorizedAccounts: union(
        authorizedAccounts.filter((id) => !id.startsWith('claude-ai:')),
        DefaultAuthorizedAccounts,
      ),
      enabledCapabilities: union(enabledCapabilities, DefaultEnabledCapabilities),
      connectorAuthorities: splitMicrosoft365(stored.connectorAuthorities),
    }
  }
}

/** Mail and calendar of Microsoft 365 once had common switches. */
function splitMicrosoft365(authorities: ConnectorAuthority[]) {
  const known = new Set(authorities.map(({ connectorId }) => connectorId))
  const missing = ['microsoft-mail', 'microsoft-calendar'].filter((id) => !known.has(id))
  return authorities.flatMap((authority) =>
    authority.connectorId === 'microsoft-365'
      ? missing.map((connectorId) => ({ ...authority, connectorId }))
      : [authority],
  )
}

function normalNames(names: readonly string[]) {
  return union(
    names.map((name) => name.trim().toLowerCase()).filter((name) => name !== ''),
    [],
  )
}

function union(first: readonly string[], second: readonly string[]) {
  return [...new Set([...first, ...second])]
}
