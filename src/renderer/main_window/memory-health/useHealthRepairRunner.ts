import { useState } from 'react'
import type { HealthResolutionChoice } from '../../../shared/records/memoryHealth.ts'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { useAction } from '../shell/state/useAction.ts'

/**
 * Repairs findings, one at a time, and takes these repairs back.
 * @param tell Says what became of it, since its finding leaves the page.
 * @param onDone Called after each, whatever became of it.
 */
export function useHealthRepairRunner(
  tell: (news: string | null) => void,
  onDone: () => Promise<void>,
) {
  /** What can be undone, by the fingerprint of its finding. */
  const [receipts, setReceipts] = useState<Record<string, string | undefined>>({})
  const [refusal, setRefusal] = useState<string | null>(null)
  const { run, running, failure } = useAction<string>()
  const [last, setLast] = useState<string | null>(null)

  const start = (fingerprint: string, work: () => Promise<void>) => {
    if (running !== null) return
    setLast(fingerprint)
    setRefusal(null)
    tell(null)
    run(fingerprint, async () => {
      try {
        await work()
      } finally {
        await onDone()
      }
    })
  }
  const remember = (fingerprint: string, receiptId?: string) =>
    setReceipts((known) => ({ ...known, [fingerprint]: receiptId }))

  return {
    pending: running,
    receipts,
    /** Why the last repair of this finding did not stay. */
    problemOf: (fingerprint: string) => (last === fingerprint ? (failure ?? refusal) : null),
    repair(fingerprint: string, choice?: HealthResolutionChoice) {
      start(fingerprint, async () => {
        const receipt = await (choice
          ? BridgeClient.resolveMemoryHealth(choice)
          : BridgeClient.repairMemoryHealth(fingerprint))
        const { status, undoTokens, receiptId, message } = receipt
        if (status !== 'succeeded') {
          setRefusal(message)
          return
        }
        if (undoTokens.length) remember(fingerprint, receiptId)
        tell(undoTokens.length ? 'Repaired. You can undo it under Recent repairs.' : 'Repaired.')
      })
    },
    undo(fingerprint: string) {
      const receiptId = receipts[fingerprint]
      if (!receiptId) return
      start(fingerprint, async () => {
        const { status, message } = await BridgeClient.undoMemoryHealthRepair(receiptId)
        remember(fingerprint)
        if (status === 'failed') setRefusal(message)
        else tell(undoneText)
      })
    },
  }
}

export const undoneText = 'The repair was undone, and Tavrin will not make it again by itself.'

export type HealthRepairRunner = ReturnType<typeof useHealthRepairRunner>
