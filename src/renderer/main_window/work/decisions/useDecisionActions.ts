/*
 * Gives a view the answers it can send for one maintenance decision, with the state of the
 * request. Answering, rechecking and undoing share one path, which lets a single request run at a
 * time, treats a conflict as news rather than as a failure, and then tells the owner to reload.
 */
import { useState } from 'react'
import type { MaintenanceDecision } from '../../../../shared/records/maintenanceDecisions.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { decodeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { useAction } from '../../shell/state/useAction.ts'
import type { PlanItem } from './DecisionList.tsx'

type Answer = 'accepted' | 'leave-as-is' | 'deferred' | 'resolved-elsewhere'

/** What the user does about one recommendation. */
export function useDecisionActions(
  { decisionId, proposedOperations }: MaintenanceDecision,
  item: PlanItem | undefined,
  onChanged: () => void,
) {
  const { run, running, failure } = useAction()
  const [hasChanged, setChanged] = useState(false)

  const act = (work: () => Promise<unknown>, lastResort: string) => {
    // One thing at a time: another answer to the same would come too late.
    if (running !== null) return
    setChanged(false)
    // onChanged runs after success and after a conflict, since the shown decision is out of date
    // in both cases. Another error is thrown on to the describer below and skips it.
    const settle = async () => {
      try {
        await work()
      } catch (error) {
        if (decodeBridgeError(error).code !== 'conflict') throw error
        setChanged(true)
      }
      onChanged()
    }
    // Only an error that carries a code has its message shown; without one the caller's general
    // text is used.
    run('act', settle, (error) => {
      const { code, message } = decodeBridgeError(error)
      return code ? message : lastResort
    })
  }

  return {
    isBusy: running !== null,
    failure,
    /** It had changed before the answer arrived. */
    hasChanged,
    answer: (disposition: Answer, deferUntil?: string) =>
      act(
        () =>
          BridgeClient.resolveMaintenanceDecision({
            decisionId,
            disposition,
            deferUntil,
            ...(disposition === 'accepted' &&
              proposedOperations.length > 0 && { expectedRevision: item?.revision }),
          }),
        'The change could not be completed. Try again.',
      ),
    // Needs the item, whose revision is asserted here, so it may be called only while one is
    // given.
    recheck: () =>
      act(
        () => BridgeClient.refreshMaintenanceDecision(decisionId, item!.revision),
        'The review could not be queued. Try again.',
      ),
    undo: () =>
      act(
        () => BridgeClient.undoMaintenanceDecision(decisionId),
        'Unable to undo this change. Try again.',
      ),
  }
}
