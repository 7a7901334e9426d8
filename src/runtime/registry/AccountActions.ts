import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import {
  ProductError,
  RuntimeAccountChangeUnverifiedError,
} from '../../shared/errors/ProductError.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import type { RuntimeAccountChange } from '../../shared/records/runtimeAccountChanges.ts'
import type { RuntimeDescriptor, RuntimeHealth } from '../../shared/records/runtimeStatus.ts'
import { timeLimit } from '../../shared/timeLimit.ts'
import { describeRuntime } from '../describeRuntime.ts'
import type { RuntimeConnection, RuntimeSetup } from '../ProviderRuntime.ts'
import { RoutineStageError } from '../RoutineStageError.ts'
import { runRoutineStage } from '../stages/runRoutineStage.ts'
import type { AccountChanges } from './AccountChanges.ts'
import type { AiCapacityArbiter } from './AiCapacityArbiter.ts'
import type { RuntimeRegistry } from './RuntimeRegistry.ts'

interface Needs {
  registry: Pick<RuntimeRegistry, 'connection' | 'bindProfile'>
  accounts: AccountChanges
  capacity: Pick<AiCapacityArbiter, 'suspend' | 'waitForIdle'>
  /** The program that the user has chosen for a provider. */
  executablePath(providerId: string): string | null
  checkProgram(providerId: string, path: string): Promise<RuntimeHealth>
  /** From now on work may have another account, or one again. */
  changed(providerId: string): void
}

type ChangeKind = Exclude<RuntimeAccountChange['kind'], 'verify-account'>

const actionWords: Record<ChangeKind, string> = {
  'sign-in': 'signing in',
  'switch-account': 'switching accounts',
  'sign-out': 'signing out',
  'change-runtime': 'changing this runtime',
}

/** Work that can make way does so within this time. */
const patienceMs = 1000
const verificationMs = 10_000

/** What the user does with the accounts of the AI runtimes, never beside work that uses them. */
export class AccountActions {
  #needs: Needs
  #changing = new Set<string>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The state of a runtime. It is connected only when work would really get its account. */
  async inspect(providerId: string): Promise<RuntimeDescriptor> {
    const status = await this.#ask(providerId, (setup) => setup.inspect())
    if (status.health.status !== 'healthy' || this.#changing.has(providerId)) return status
    try {
      await this.#needs.registry.bindProfile(defaultRunProfile(providerId))
      return status
    } catch (failure) {
      return describeRuntime(providerId, { ...status.health, ...unusableAccount(failure) })
    }
  }

  /** For who is signed in already, it only makes that account the chosen one. */
  signIn(providerId: string) {
    return this.#withAccountChange(providerId, 'sign-in', () =>
      this.#ask(providerId, (setup) => setup.authenticate()),
    )
  }

  switchAccount(providerId: string) {
    return this.#withAccountChange(providerId, 'switch-account', () =>
      this.#ask(providerId, (setup) => setup.switchAccount()),
    )
  }

  signOut(providerId: string) {
    return this.#withAccountChange(providerId, 'sign-out', () =>
      this.#ask(providerId, (setup) => setup.signOut()),
    )
  }

  /** Goes on with another program of the runtime. One that is none changes nothing. */
  async changeProgram(providerId: string, path: string, save: () => Promise<void>) {
    const found = await this.#needs.checkProgram(providerId, path)
    if (found.code !== 'ready' && found.code !== 'unauthenticated') return found
    const { health } = await this.#withAccountChange(
      providerId,
      'change-runtime',
      async ({ runtime }, change) => {
        try {
          await save()
        } catch (failure) {
          await settleStep(() => this.#needs.accounts.complete(change, 'unchanged'))
          throw failure
        }
        runtime.dispose()
        return this.#ask(providerId, (setup) => setup.inspect())
      },
    )
    return health
  }

  async #withAccountChange(
    providerId: string,
    kind: ChangeKind,
    act: (
      connection: RuntimeConnection,
      change: RuntimeAccountChange,
    ) => Promise<RuntimeDescriptor>,
  ) {
    const connection = this.#needs.registry.connection(defaultRunProfile(providerId))
    const status = await this.#withoutWork(connection, kind, async () => {
      const change = await this.#needs.accounts.begin(connection, kind)
      const status = await act(connection, change)
      await this.#settle(connection, change, status.health)
      return status
    })
    this.#needs.changed(providerId)
    return status
  }

  async #withoutWork<Result>(
    { providerId, connectionId }: RuntimeConnection,
    kind: ChangeKind,
    action: () => Promise<Result>,
  ) {
    const { capacity } = this.#needs
    if (this.#changing.has(providerId)) {
      throw new ProductError('conflict', 'An AI account change is already in progress.')
    }
    this.#changing.add(providerId)
    const resume = capacity.suspend(connectionId)
    try {
      if (await capacity.waitForIdle(timeLimit(patienceMs), connectionId)) {
        return await action()
      }
      throw new ProductError('conflict', `Stop active AI work before ${actionWords[kind]}.`)
    } finally {
      this.#changing.delete(providerId)
      resume()
    }
  }

  /** A change whose outcome nobody knows stays open, and no work begins until the user settles it. */
  async #settle(
    connection: RuntimeConnection,
    change: RuntimeAccountChange,
    { status, code }: RuntimeHealth,
  ) {
    const { accounts } = this.#needs
    const isSignedIn = status === 'healthy' && change.kind !== 'sign-out'
    if (!isSignedIn && code !== 'unauthenticated') return
    // What the agent's process still knows of the account before must not reach the next one.
    connection.runtime.dispose()
    await settleStep(() =>
      isSignedIn ? verify(accounts, connection, change) : accounts.complete(change, 'signed-out'),
    )
  }

  async #ask(providerId: string, ask: (setup: RuntimeSetup) => Promise<RuntimeDescriptor>) {
    try {
      const { setup } = this.#needs.registry.connection(defaultRunProfile(providerId))
      return await ask(setup)
    } catch (failure) {
      diagnostics.capture('runtime.failed', failure)
      return unknownRuntime(providerId, this.#needs.executablePath(providerId))
    }
  }
}

/** The window may have closed meanwhile: only the time limit stops it. */
function verify(
  accounts: AccountChanges,
  connection: RuntimeConnection,
  change: RuntimeAccountChange,
) {
  return runRoutineStage({
    stage: 'discovery',
    timeoutMs: verificationMs,
    work: () => accounts.verify(connection, change),
    failureLog: 'caller',
  })
}

/** The user's action has been done all the same; the next work or action tries again. */
async function settleStep(step: () => Promise<void>) {
  try {
    await step()
  } catch (failure) {
    if (failure instanceof ProductError && failure.code === 'cancelled') return
    diagnostics.capture('runtime.account-selection-pending', failure)
  }
}

/** With `unauthenticated` the window offers to connect, which makes the present account the chosen one. */
function unusableAccount(failure: unknown): Pick<RuntimeHealth, 'status' | 'code' | 'message'> {
  const needsChoice =
    failure instanceof RuntimeAccountChangeUnverifiedError ||
    (failure instanceof RoutineStageError && failure.failureCode === 'authentication')
  const message =
    failure instanceof ProductError ? failure.message : 'The account could not be checked.'
  return { status: 'unavailable', code: needsChoice ? 'unauthenticated' : 'provider', message }
}

function unknownRuntime(providerId: string, executablePath: string | null) {
  return describeRuntime(providerId, {
    status: 'unavailable',
    code: 'provider',
    message: 'Tavrin could not check the selected runtime.',
    executablePath,
    version: null,
    checkedAt: new Date().toISOString(),
  })
}
