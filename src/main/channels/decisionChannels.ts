/*
 * Lists the decisions that memory reviews have left for the user, and applies, declines, undoes or
 * rechecks them. Pending ones are first narrowed down to those that are ready, while other queries
 * go straight to the store. Answers go through the applier, with revisions checked so that the
 * user doesn't accept something other than what was shown. A recheck becomes a run in the
 * scheduler of the routines.
 */
import { buildRecheckRequest } from '../../health/maintenance/buildRecheckRequest.ts'
import { assertRevision } from '../../health/maintenance/MaintenanceDecisionApplier.ts'
import { pageDecisions } from '../../health/maintenance/pageDecisions.ts'
import { findReadyDecisions, planDecisions } from '../../health/maintenance/planDecisions.ts'
import { regenerateNowFromDecision } from '../../health/maintenance/regenerateNowFromDecision.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { MaintenanceDecision } from '../../shared/records/maintenanceDecisions.ts'
import type { ShellState } from '../ShellState.ts'
import type { WorkspaceOpening } from '../workspace/WorkspaceOpening.ts'
import type { RegisterChannel } from './registerChannel.ts'

/** What memory reviews recommend, and what the user answers. */
export function registerDecisionChannels(register: RegisterChannel, { workspace }: ShellState) {
  const decisions = () => workspace.require('health').decisions
  const ready = () => {
    // Throws when no workspace is open, which is what the `!` in the next line relies on.
    workspace.requireWorkspaceId()
    return readReadyDecisions(workspace.opening!)
  }

  // Serves accepted decisions that carry no operations of their own. The choice is announced
  // before the work starts, and if nothing comes of it the request fails instead of marking the
  // decision as accepted.
  const regenerateNow = async (decision: MaintenanceDecision) => {
    if (decision.disposition !== 'pending')
      throw new ProductError('conflict', 'This decision has already been handled.')
    await decisions().applier.announceChoice(decision)
    const settled = await regenerateNowFromDecision(decision, workspace.require('health'))
    if (settled) return settled
    const message =
      'There is no prepared change to apply. Open the affected memory or leave it unchanged.'
    throw new ProductError('validation-failed', message)
  }

  register('routines.decisions', async (query) => {
    // Joining makes this true for the list `['pending']` alone. With a second disposition the text
    // has a comma in it, and the store answers without the check for readiness.
    const isPendingOnly = query.dispositions.join() === 'pending'
    if (!isPendingOnly) return decisions().store.query(query)
    const pending = (await ready()).map(({ decision }) => decision)
    return pageDecisions(pending, query)
  })
  register('routines.decisions.prepare', async () =>
    planDecisions(workspace.requireWorkspaceId(), await ready()),
  )
  register('routines.decisions.apply', (request) => decisions().applier.applyBatch(request))
  register('routines.decisions.undo', (request) => decisions().applier.undoBatch(request))

  register('routines.decision.resolve', async (answer) => {
    const { decisionId, expectedRevision, disposition, rationale, deferUntil } = answer
    const { store, applier } = decisions()
    const decision = await store.get(decisionId)
    const isAccepted = disposition === 'accepted'
    // A rationale of nothing but spaces is kept as null.
    const userRationale = rationale?.trim() || null
    if (isAccepted && !decision.proposedOperations.length) {
      if (expectedRevision) assertRevision(decision, expectedRevision)
      // `regenerateNow` is awaited before `leave` is called, so when it throws, the decision isn't
      // settled.
      return applier.leave(decision, { userRationale, ...(await regenerateNow(decision)) })
    }
    // A revision that was sent has to match, whatever the answer. Leaving it out is allowed when
    // declining or deferring, but not when accepting operations, as these change the memory.
    if (expectedRevision) assertRevision(decision, expectedRevision)
    else if (isAccepted) {
      const message = 'This recommendation changed. Refresh and review it before applying.'
      throw new ProductError('conflict', message)
    }
    if (isAccepted) return (await applier.apply(decision, rationale)).decision
    return applier.leave(decision, { disposition, userRationale, deferUntil: deferUntil ?? null })
  })
  register('routines.decision.undo', async ({ decisionId }) => {
    const { store, applier } = decisions()
    const decision = await store.get(decisionId)
    // A receipt means that a repair made the change, so the repairs must take it back. Without one
    // the applier undoes the decision itself.
    const receiptId = decision.resolutionRepairReceiptId
    if (!receiptId) return (await applier.undo(decision)).decision
    if (decision.disposition !== 'accepted' || !decision.undoTokens.length) {
      const message = 'This decision has no accepted reversible change to undo'
      throw new ProductError('conflict', message)
    }
    // The repair goes first: if it fails, the decision keeps its accepted state and isn't marked
    // as undone.
    await workspace.require('health').repairs.undo(receiptId)
    return store.markUndone(decision)
  })
  register('routines.decision.refresh', async ({ decisionId, expectedRevision }) => {
    const { store, applier } = decisions()
    const decision = await store.get(decisionId)
    const workspaceId = workspace.requireWorkspaceId()
    // Built before the announcement, so a request that can't be made fails without having
    // announced anything.
    const request = buildRecheckRequest(decision, workspaceId, expectedRevision)
    await applier.announceChoice(decision)
    return workspace.require('routines').scheduler.enqueue(request)
  })
}

/** The recommendations that can be applied to the memory as it is. */
export async function readReadyDecisions(opening: WorkspaceOpening) {
  const { application, manifest, services, signal } = opening
  const { decisions, ports } = opening.require('health')
  // A workspace without routines has no such store, and then no runs count as active.
  const store = services.routines?.client.store
  const ready = await findReadyDecisions(await decisions.store.pending(), {
    memory: application.memory,
    ports,
    activeRuns: (await store?.activeOccurrences(manifest.workspaceId)) ?? [],
  })
  // Checked after the last wait, because the workspace may have been closed during the reads, and
  // its decisions must not be answered for the next one.
  if (signal.aborted) throw new ProductError('cancelled', 'The workspace changed.')
  return ready
}
