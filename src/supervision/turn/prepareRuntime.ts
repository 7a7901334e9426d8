/*
 * Binds a running turn to the account its profile resolves to, and saves that binding together
 * with the works it covers. The turn's ownership is checked first, then the stored run is compared
 * with the caller's, and only then is the account asked for. Ownership is checked again after that
 * wait, before anything is saved. A failed save is looked up in the store before it counts as
 * failed.
 */
import type { RuntimeRegistry } from '../../runtime/registry/RuntimeRegistry.ts'
import { runRoutineStage } from '../../runtime/stages/runRoutineStage.ts'
import { AgentRunBudgets, hasTimeForStage } from '../../runtime/stages/stageBudgets.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { type RuntimeBinding, runtimeBindingSchema } from '../../shared/records/runProfiles.ts'
import { rootWorks } from './runWorks.ts'
import type { TurnContext } from './TurnContext.ts'
import { TurnOwner } from './TurnOwner.ts'

export interface PreparationRequest {
  occurrence: RoutineOccurrence
  /** In milliseconds since the epoch, by the registry's clock. */
  deadlineAt: number
  signal: AbortSignal
}

export type AccountBinder = Pick<RuntimeRegistry, 'bindProfile'>

/**
 * Proves which AI account is signed in and keeps the run to it: no later turn may go on with another.
 * Answers the run, `queued` when the turn has too little time left.
 */
export async function prepareRuntime(
  context: TurnContext,
  { occurrence, deadlineAt, signal }: PreparationRequest,
  runtime: AccountBinder,
): Promise<RoutineOccurrence> {
  const { store, scopes, clock } = context
  const executionToken = scopes.present?.token
  if (!executionToken || !occurrence.requestedProfile) {
    throw new ProductError('cancelled', 'Runtime preparation requires admitted execution.')
  }
  const owner = new TurnOwner(context, occurrence)
  // The signal is tested on both sides of the check because it may abort while the check is
  // waiting.
  const assertCurrent = async () => {
    signal.throwIfAborted()
    await owner.check()
    signal.throwIfAborted()
  }

  await assertCurrent()
  // From here on the stored run is used, since the caller's copy may be out of date.
  const stored = await store.occurrence(occurrence.occurrenceId)
  const selection = stored?.requestedProfile
  if (!selection || !isSameTurn(stored, occurrence)) {
    throw new ProductError('cancelled', 'Runtime preparation has stopped.')
  }
  if (!hasTimeForStage({ deadlineAt, now: () => clock.now() }, 'discovery')) {
    return { ...stored, state: 'queued', message: 'Continuing saved work.' }
  }

  const bind = async ({ profile, observedAt }: RuntimeBinding) => {
    const { workspaceId, occurrenceId, generation = 0, dispatch, retry } = stored
    const recovered = retry?.supervision?.workIds ?? []
    const works = await store.workForOccurrence(workspaceId, occurrenceId)
    const roots = rootWorks(works)
    return store.bindRuntimeAdmission({
      workspaceId,
      occurrenceId,
      generation,
      executionToken,
      profile,
      observedAt,
      turn: dispatch?.turn ?? 0,
      owners: works
        .filter((work) => roots.includes(work) || recovered.includes(work.id))
        .map(({ id, generation, revision }) => ({ id, generation, revision })),
    })
  }
  return runRoutineStage({
    stage: 'discovery',
    signal,
    timeoutMs: AgentRunBudgets.discovery.timeoutMs,
    async work(stageSignal) {
      const profile = await runtime.bindProfile(selection)
      await assertCurrent()
      stageSignal.throwIfAborted()
      // A selection that already names an account has been resolved once more above, but needs no
      // new binding.
      if (selection.accountScope) return stored
      const observedAt = clock.now().toISOString()
      const binding = runtimeBindingSchema.parse({ selection, profile, observedAt })
      try {
        // The await is needed: without it a rejected save would leave this block and skip the
        // lookup below.
        return await bind(binding)
      } catch (failure) {
        // A turn that was stopped or replaced meanwhile must end here and not adopt a saved
        // binding.
        stageSignal.throwIfAborted()
        await assertCurrent()
        // The store may have saved it, and only its answer was lost.
        const saved = await store.occurrence(stored.occurrenceId).catch(() => null)
        if (saved && isSameTurn(saved, stored) && isBound(saved, binding)) return saved
        throw failure
      }
    },
  })
}

function isSameTurn(stored: RoutineOccurrence, { generation, dispatch }: RoutineOccurrence) {
  // A missing generation or turn counts as 0 on both sides, so a run without them still matches
  // itself.
  return (
    stored.state === 'running' &&
    (stored.generation ?? 0) === (generation ?? 0) &&
    (stored.dispatch?.turn ?? 0) === (dispatch?.turn ?? 0)
  )
}

function isBound({ runtimeBinding }: RoutineOccurrence, binding: RuntimeBinding) {
  if (!runtimeBinding) return false
  // The recovery source is set aside before comparing. The observation time stays in, so a binding
  // saved at another moment isn't taken for this one.
  const { recoverySource: _, ...bound } = runtimeBinding
  return isSameJson(bound, binding)
}
