import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import type { ConnectorStatusList } from '../shared/records/connectors.ts'
import type { ExternalAccount } from '../shared/records/externalAccounts.ts'
import type { RoutineId } from '../shared/records/routines.ts'
import type { RunProfile } from '../shared/records/runProfiles.ts'
import type { SourceAccess } from '../shared/records/sources.ts'
import { sourceResourceOfRoutine } from '../shared/routines/sourceResourceOfRoutine.ts'
import type { SystemClock } from '../shared/SystemClock.ts'
import type { RoutineHandlerRegistry } from './handlers/RoutineHandlerRegistry.ts'
import type { SetupWork } from './scheduler/SchedulerNeeds.ts'

type Accounts = Pick<ConnectorStatusList, 'accounts'>

interface Needs {
  clock: Pick<SystemClock, 'monotonic'>
  works: RoutineHandlerRegistry
  /** While it is missing, the set-up counts as finished. */
  setup?: Pick<SetupWork, 'allowsRoutines' | 'allowsFirstRuns'>
  defaultProfile(): RunProfile
  /** The accounts behind the connectors of an AI provider, as they are known. */
  listAccounts(providerId: string): Promise<Accounts>
  /** Asks the provider what is connected. */
  lookForAccounts(providerId: string): Promise<unknown>
}

const lookAgainMs = 3_600_000

/** Lets routines wait for what they need: without it they would fail, and tell the user, each hour. */
export class RoutineReadiness {
  #needs: Needs
  #lists = new Map<string, Promise<Accounts>>()
  /** By provider, on the monotonic clock: when its accounts were last looked for. */
  #lookedAt = new Map<string, number>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Whether a routine's scheduled runs have what they need. */
  async isReady(routineId: RoutineId, profile: RunProfile | null) {
    const { works, setup } = this.#needs
    if (needsSetup.has(routineId) && setup?.allowsRoutines() === false) return false
    const resource = neededResource(routineId)
    if (resource && !(await this.#hasAccount(resource, profile, mayRead))) return false
    return (await works.work(routineId)?.isReady?.()) ?? true
  }

  /** Whether it may run for the first time at once: only what reads a source, and knows whose it is. */
  async isReadyForFirstRun(routineId: RoutineId, profile: RunProfile | null) {
    const { works, setup } = this.#needs
    const resource = sourceResourceOfRoutine(routineId)
    if (!resource || setup?.allowsFirstRuns() === false) return false
    if (!(await this.#hasAccount(resource, profile, mayReadKnown))) return false
    return (await works.work(routineId)?.isReadyForFirstRun?.(profile)) ?? true
  }

  /** Somebody else is signed in, whose accounts nobody knows yet. */
  forget(providerId: string) {
    this.#lookedAt.delete(providerId)
  }

  async #hasAccount(resource: Resource, profile: RunProfile | null, isUsable: typeof mayRead) {
    const { providerId } = profile ?? this.#needs.defaultProfile()
    const { accounts } = await this.#list(providerId)
    const ofProvider = accounts.filter(({ runtimeProviderId }) => runtimeProviderId === providerId)
    if (ofProvider.some((account) => isUsable(account, resource))) return true
    this.#look(providerId)
    return false
  }

  /** All routines ask at once. */
  #list(providerId: string) {
    const known = this.#lists.get(providerId)
    if (known) return known
    const list = this.#needs.listAccounts(providerId).finally(() => this.#lists.delete(providerId))
    this.#lists.set(providerId, list)
    return list
  }

  /** The user may connect an account outside Tavrin, and nobody else would ask for it. */
  #look(providerId: string) {
    const { clock, lookForAccounts } = this.#needs
    const lookedAt = this.#lookedAt.get(providerId) ?? Number.NEGATIVE_INFINITY
    if (clock.monotonic() - lookedAt < lookAgainMs) return
    this.#lookedAt.set(providerId, clock.monotonic())
    lookForAccounts(providerId).catch((failure) => diagnostics.capture('connector.failed', failure))
  }
}

type Resource = SourceAccess['resource']

const needsSetup = new Set<RoutineId>([
  'calendar-refresh',
  'daily-briefing',
  'email-triage',
  'task-capture',
])

function neededResource(routineId: RoutineId) {
  return routineId === 'daily-briefing' ? 'calendar' : sourceResourceOfRoutine(routineId)
}

function mayRead({ included, resources }: ExternalAccount, wanted: Resource) {
  const isReadable = ({ resource, enabled, readEnabled }: (typeof resources)[number]) =>
    resource === wanted && enabled && readEnabled
  return included && resources.some(isReadable)
}

function mayReadKnown(account: ExternalAccount, wanted: Resource) {
  return account.identityState === 'verified' && mayRead(account, wanted)
}
