/*
 * Applies a set of decisions in one request, follows its progress, and can undo what the last
 * result marks as undoable. Both directions go through perform, which gives each request a fresh
 * id, stores the outcome on success, and clears the progress and reports a change however it ends.
 */
import { useEffect, useState } from 'react'
import type {
  DecisionBatchProgress,
  DecisionBatchResult,
  DecisionRef,
} from '../../../../shared/records/maintenanceDecisions.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { decodeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { useAction } from '../../shell/state/useAction.ts'

export type MaintenanceBatch = ReturnType<typeof useMaintenanceBatch>

type BatchKind = 'apply' | 'undo'

/**
 * Keeps the kind and workspace with the result, because undo is called without arguments and must
 * reach the same workspace.
 */
interface Outcome extends DecisionBatchResult {
  kind: BatchKind
  workspaceId: string
}

/**
 * Many recommendations applied at once, and taken back. It belongs to the page: neither the batch nor
 * the way back may be lost by a look at another view.
 */
export function useMaintenanceBatch(onChanged: () => void) {
  const { run, running, failure, setFailure } = useAction<BatchKind>()
  const [progress, setProgress] = useState<DecisionBatchProgress | null>(null)
  const [outcome, setOutcome] = useState<Outcome | null>(null)
  // Set by confirm and cleared when a batch succeeds. perform itself doesn't consult it.
  const [isConfirmed, setConfirmed] = useState(false)
  /** The recommendations that the user has left out. */
  const [leftOut, setLeftOut] = useState<ReadonlySet<string>>(new Set())

  // An event counts only if its id is that of the batch in progress. One that arrives late finds
  // null or another id and changes nothing.
  useEffect(
    () =>
      BridgeClient.onMaintenanceBatchProgress((event) =>
        setProgress((present) => (present?.batchId === event.batchId ? event : present)),
      ),
    [],
  )

  const perform = (kind: BatchKind, workspaceId: string, items: DecisionRef[]) => {
    if (!items.length) return
    const work = async () => {
      const batchId = crypto.randomUUID()
      // Must come before the request, or the listener would have no id to match the first events
      // with.
      setProgress({ batchId, completed: 0, total: items.length })
      // Copies just the two fields, so extra properties on the items passed in don't go into the
      // request.
      const decisions = items.map(({ decisionId, revision }) => ({ decisionId, revision }))
      const request = { batchId, workspaceId, decisions }
      try {
        const result = await (kind === 'apply'
          ? BridgeClient.applyMaintenanceBatch(request)
          : BridgeClient.undoMaintenanceBatch(request))
        // Reached on success only. After a failure the earlier outcome, the confirmation and the
        // left-out choices all stay.
        setOutcome({ ...result, kind, workspaceId })
        setConfirmed(false)
        setLeftOut(new Set())
      } finally {
        // Also runs after a failure, when some of the changes may already have been saved and the
        // lists need a reload.
        setProgress(null)
        onChanged()
      }
    }
    run(kind, work, describeFailure)
  }

  return {
    running,
    progress,
    outcome,
    failure,
    forgetFailure: () => setFailure(null),
    isConfirmed,
    confirm: () => setConfirmed(true),
    leftOut,
    setLeftOut,
    apply: (workspaceId: string, items: DecisionRef[]) => perform('apply', workspaceId, items),
    undo() {
      if (!outcome) return
      const undoable = outcome.items.filter(({ undoAvailable }) => undoAvailable)
      perform('undo', outcome.workspaceId, undoable)
    },
  }
}

function describeFailure(error: unknown) {
  const { code, message } = decodeBridgeError(error)
  if (code === 'conflict') {
    return 'The recommendations changed. Review their latest versions before applying.'
  }
  return code ? message : 'The batch did not finish. Refresh to see which changes were saved.'
}
