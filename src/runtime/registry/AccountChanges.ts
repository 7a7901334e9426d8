import { randomUUID } from 'node:crypto'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { RuntimeAccountChangeUnverifiedError } from '../../shared/errors/ProductError.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import type {
  AccountChangeProof,
  RuntimeAccountChange,
} from '../../shared/records/runtimeAccountChanges.ts'
import type { RuntimeConnection } from '../ProviderRuntime.ts'
import { RoutineStageError } from '../RoutineStageError.ts'

type ConnectionKey = Pick<RuntimeConnection, 'providerId' | 'connectionId'>

/** Where the user's choices of accounts are kept. Every write may be repeated. */
interface AccountSelections {
  selectedRuntimeAccount(connection: ConnectionKey): Promise<{ accountScope: string } | null>
  /** For a connection that has neither an account nor a change under way. */
  adoptRuntimeAccount(connection: ConnectionKey, accountScope: string): Promise<void>
  pendingRuntimeAccountChange(connection: ConnectionKey): Promise<RuntimeAccountChange | null>
  beginRuntimeAccountChange(change: RuntimeAccountChange): Promise<void>
  recordRuntimeAccountChangeProof(
    change: RuntimeAccountChange,
    proof: AccountChangeProof,
  ): Promise<void>
  completeRuntimeAccountChange(change: RuntimeAccountChange): Promise<void>
}

interface Needs {
  selections: AccountSelections
  /** A change was completed long after the user's action, so nobody else tells of it. */
  completedLate(providerId: string): void
  /** Somebody else is signed in than before, or somebody is again, and not through Tavrin. */
  signedInElsewhere(providerId: string): void
}

/**
 * Knows the account that each connection may work with. A change is written down before the agent is
 * asked for it and counts only once its outcome is proved: a crash in between must not let work begin
 * with an account that the user has not chosen.
 */
export class AccountChanges {
  #needs: Needs
  /** Changes whose sign-in has ended: whoever is signed in now is whom the user wants. */
  #readyForProof = new Set<string>()
  #proofs = new KeyedSerialQueue()
  /** Who was signed in when somebody last looked; null when nobody was found. By connection. */
  #lastAccounts = new Map<string, string | null>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async begin({ providerId, connectionId }: ConnectionKey, kind: RuntimeAccountChange['kind']) {
    const change: RuntimeAccountChange = {
      id: randomUUID(),
      providerId,
      connectionId,
      kind,
      requestedAt: new Date().toISOString(),
      state: 'pending',
      proof: null,
    }
    await tryTwice(() => this.#needs.selections.beginRuntimeAccountChange(change))
    return change
  }

  /** The user has signed in: from now on work may use the account, which is proved here. */
  async verify(connection: RuntimeConnection, change: RuntimeAccountChange) {
    this.#readyForProof.add(change.id)
    await this.#settle(connection)
  }

  /** For a change that left nobody signed in, or changed nothing. */
  complete(change: RuntimeAccountChange, state: 'signed-out' | 'unchanged') {
    return this.#record(change, { state, verifiedAt: new Date().toISOString() })
  }

  /** The chosen account, or null when there is none yet. Fails while a change is unproved. */
  async selected(connection: RuntimeConnection) {
    if (await this.#settle(connection)) this.#needs.completedLate(connection.providerId)
    const selected = await this.#needs.selections.selectedRuntimeAccount(connection)
    return selected?.accountScope ?? null
  }

  /** The account with which the agent would work now. Fails when nobody is signed in. */
  async signedIn(connection: RuntimeConnection) {
    const { providerId, connectionId } = connection
    let found: string | null = null
    try {
      found = await signedInAccount(connection)
      return found
    } finally {
      const last = this.#lastAccounts.get(connectionId)
      this.#lastAccounts.set(connectionId, found)
      if (found && last !== undefined && last !== found) this.#needs.signedInElsewhere(providerId)
    }
  }

  /** Keeps to the account that the connection is first used with. */
  async adopt(connection: RuntimeConnection, accountScope: string) {
    try {
      await this.#needs.selections.adoptRuntimeAccount(connection, accountScope)
    } catch (failure) {
      // The next use tries it again, and this one has its account.
      diagnostics.capture('runtime.account-selection-pending', failure)
    }
  }

  /** Answers whether a change was completed. One at a time, so that it is proved only once. */
  #settle(connection: RuntimeConnection) {
    return this.#proofs.run(connection.connectionId, async () => {
      const change = await this.#needs.selections.pendingRuntimeAccountChange(connection)
      if (!change) return false
      await this.#record(change, change.proof ?? (await this.#prove(connection, change)))
      return true
    })
  }

  async #prove(
    connection: RuntimeConnection,
    { id }: RuntimeAccountChange,
  ): Promise<AccountChangeProof> {
    if (!this.#readyForProof.has(id)) throw new RuntimeAccountChangeUnverifiedError()
    const { providerId, connectionId } = connection
    const accountScope = await signedInAccount(connection)
    // Whoever has made the change tells of it.
    this.#lastAccounts.set(connectionId, accountScope)
    return {
      state: 'signed-in',
      profile: { ...defaultRunProfile(providerId), connectionId, accountScope },
      verifiedAt: new Date().toISOString(),
    }
  }

  async #record(change: RuntimeAccountChange, proof: AccountChangeProof) {
    const { selections } = this.#needs
    await tryTwice(() => selections.recordRuntimeAccountChangeProof(change, proof))
    await tryTwice(() => selections.completeRuntimeAccountChange(change))
    this.#readyForProof.delete(change.id)
  }
}

async function signedInAccount({ runtime }: RuntimeConnection) {
  const accountScope = await runtime.inspectAccountScope()
  if (accountScope) return accountScope
  throw new RoutineStageError(
    'authentication',
    'The selected provider needs sign-in before this work can continue.',
  )
}

/** A write may fail after it has reached the disk; repeated, it then finds its work done. */
function tryTwice(write: () => Promise<void>) {
  return write().catch(write)
}
