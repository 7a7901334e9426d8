import type { RoutineStore } from '../../src/shared/node/routineStore/RoutineStoreOperations.ts'
import { RecoveryCoordinator } from '../../src/supervision/coordinator/RecoveryCoordinator.ts'
import { AccessInspector } from '../../src/supervision/recovery/AccessInspector.ts'
import type { SourceCatalog } from '../../src/supervision/recovery/sourceHealth.ts'
import { RoutineWorkRegistry } from '../../src/supervision/turn/RoutineWorkRegistry.ts'
import type { ClaimVerifier } from '../../src/supervision/turn/TurnContext.ts'
import { makeTidy } from './nightlyTidy.ts'
import { openExecutor } from './openExecutor.ts'
import type { TestClock } from './TestClock.ts'

/** Routines whose failures the real coordinator recovers; the test signs the user in and out. */
export async function openRecovery(
  options: Parameters<typeof openExecutor>[0] & { catalog?: () => SourceCatalog } = {},
) {
  /** The runs of which the user was told. */
  const told: string[] = []
  /** How often the AI was asked whether it can be used, and whether it answers. */
  const asked = { times: 0, isAnswered: true }
  const selected = { accountScope: 'account-1', selectedAt: '2030-05-01T00:00:00.000Z' }
  const recover = ({ store, clock }: { store: RoutineStore; clock: TestClock }) =>
    new RecoveryCoordinator({
      store,
      clock,
      buildVersion: '1:a',
      registry: new RoutineWorkRegistry({ store, clock, buildVersion: '1:a', verifier: allDone }),
      access: new AccessInspector({
        isConnected: () => true,
        selectedAccount: async () => (opened.account.accountScope ? selected : null),
        catalog: async () => options.catalog?.() ?? { accounts: [], entries: [] },
      }),
      async probe() {
        asked.times++
        return asked.isAnswered && opened.account.accountScope !== null
      },
      sources: options.sources,
      isPaused: async () => opened.policy.globalPaused,
      effects: { reconcile: (run, routineId) => tidy.reconciler.reconcile(run, routineId) },
      notify: (occurrenceId) => told.push(occurrenceId),
    })
  /** Requests to the store by their names. */
  const requests: string[] = []
  const opened = await openExecutor({
    verifier: allDone,
    recover,
    ...options,
    onRequest(name, count) {
      requests.push(name)
      return options.onRequest?.(name, count)
    },
  })
  /** Runs that have changed the memory, and what settles that. */
  const tidy = makeTidy(opened.memory, opened.store, opened.clock)
  return {
    ...opened,
    tidy,
    recovery: opened.recovery as RecoveryCoordinator,
    told,
    asked,
    selected,
    requests,
  }
}

const allDone: ClaimVerifier = {
  capture: async () => ({}),
  verify: async ({ receipts }) => ({
    status: 'verified',
    evidenceRevision: '1',
    verifiedTargetIds: receipts.flatMap(({ completedTargetIds }) => completedTargetIds),
  }),
}
