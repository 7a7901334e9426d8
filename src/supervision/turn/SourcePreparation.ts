import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { runRoutineStage } from '../../runtime/stages/runRoutineStage.ts'
import {
  AgentRunBudgets,
  remainingTime,
  type TimeLimit,
} from '../../runtime/stages/stageBudgets.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { RoutineProviderRequired } from '../../shared/node/runProviderFree.ts'
import type { ConnectorStatusList } from '../../shared/records/connectors.ts'
import type { MutationJournal } from '../../shared/records/memoryChanges.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { isLocalOnlyContinuation } from '../../shared/records/routines.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { SourceAccess } from '../../shared/records/sources.ts'
import { sourceResourceOfRoutine } from '../../shared/routines/sourceResourceOfRoutine.ts'
import { findUnknownAccounts } from './findUnknownAccounts.ts'
import { sameAccount } from './runWorks.ts'

interface PreparationRequest extends TimeLimit {
  occurrence: RoutineOccurrence
  /** With which the routine is about to read. */
  profile: RunProfile
  /** Fails once the turn has ended. */
  commitGuard: Required<Pick<MutationJournal, 'assertCurrent'>>
  signal: AbortSignal
}

interface DiscoveryRequest extends PreparationRequest {
  resource: SourceAccess['resource']
  connectorIds: string[]
}

/** The accounts behind the connectors of the open workspace. Fails once another one is open. */
interface SourceAccounts {
  /** As they are known, without asking anybody. */
  peek(profile: RunProfile): Promise<ConnectorStatusList>
  /** Lets the AI find out whose accounts they are. */
  discover(request: DiscoveryRequest): Promise<ConnectorStatusList>
}

/** Sees to it that mail and calendars are read only once it is known whose they are. */
export class SourcePreparation {
  #accounts: SourceAccounts

  constructor(accounts: SourceAccounts) {
    this.#accounts = accounts
  }

  /** Whether a run must find out about accounts before it can read. */
  async needsDiscovery(occurrence: RoutineOccurrence) {
    const { routineIds, requestedProfile: profile } = occurrence
    const resource = sourceResourceOfRoutine(routineIds[0])
    if (!resource || !profile || isLocalOnlyContinuation(occurrence)) return false
    const known = await this.#accounts.peek(profile)
    return findUnknownAccounts(known, profile.providerId, resource).isNeeded
  }

  /** Finds out about the accounts that the run is about to read, if need be. */
  async prepare(request: PreparationRequest) {
    const { occurrence, profile, commitGuard, signal } = request
    const resource = sourceResourceOfRoutine(occurrence.routineIds[0])
    if (!resource) return
    if (!occurrence.requestedProfile || !sameAccount(occurrence.requestedProfile, profile)) {
      const message = 'Source preparation does not match its admitted provider identity.'
      throw new ProductError('cancelled', message)
    }
    const assertCurrent = async () => {
      signal.throwIfAborted()
      await commitGuard.assertCurrent()
      signal.throwIfAborted()
    }

    await assertCurrent()
    const known = await this.#accounts.peek(profile)
    const unknown = findUnknownAccounts(known, profile.providerId, resource)
    await assertCurrent()
    if (!unknown.isNeeded) return
    if (isLocalOnlyContinuation(occurrence)) throw new RoutineProviderRequired()
    const { connectorIds } = unknown
    if (!connectorIds.length) {
      throw unavailable('The selected source needs connection or Read access.')
    }
    await runRoutineStage({
      stage: 'discovery',
      signal,
      timeoutMs: remainingTime(AgentRunBudgets.discovery.timeoutMs, request),
      work: async (stageSignal) => {
        const discovery = { ...request, signal: stageSignal, resource, connectorIds }
        const found = await this.#accounts.discover(discovery)
        await assertCurrent()
        stageSignal.throwIfAborted()
        if (!findUnknownAccounts(found, profile.providerId, resource).isNeeded) return
        throw unavailable('The selected source identity is not available yet.')
      },
    })
  }
}

function unavailable(message: string) {
  return new RoutineStageError('connector-unavailable', message)
}
