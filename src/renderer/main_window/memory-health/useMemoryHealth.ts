import { useCallback, useEffect, useState } from 'react'
import type { HealthScanProgress } from '../../../shared/records/memoryHealth.ts'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { decodeBridgeError } from '../shell/client/bridgeErrors.ts'
import { useAction } from '../shell/state/useAction.ts'
import { useRefreshed } from '../shell/state/useRefreshed.ts'

const tidy = 'memory-tidy-daily' as const

/** The state of the memory's care, and what the user can have done about all of it. */
export function useMemoryHealth() {
  const report = useRefreshed('memory health', BridgeClient.currentMemoryHealth)
  const activity = useRefreshed('memory health activity', () =>
    BridgeClient.memoryHealthActivity(25),
  )
  const queue = useRefreshed('memory health queue', BridgeClient.routineQueue)
  const [progress, setProgress] = useState<HealthScanProgress | null>(null)
  /** Why the last check failed, whoever asked for it. */
  const [scanFailure, setScanFailure] = useState<string | null>(null)
  const [message, setMessage] = useState<string | null>(null)
  /** A failed read stays one until the next, also when the user has seen it. */
  const [seenFailure, setSeenFailure] = useState<string | null>(null)
  /** Why the settings keep something from being done. */
  const [refusal, setRefusal] = useState<string | null>(null)
  const { run, running, failure, setFailure } = useAction<'scan' | 'clean' | string>()

  const { refresh, take } = report
  const { refresh: refreshActivity } = activity
  useEffect(
    () =>
      BridgeClient.onHealthProgress((event) => {
        setProgress(event)
        if (event.phase === 'failed') setScanFailure(event.message)
        if (event.phase !== 'completed') return
        setScanFailure(null)
        refresh()
        refreshActivity()
      }),
    [refresh, refreshActivity],
  )

  const scan = useCallback(
    () => run('scan', () => unlessCancelled(BridgeClient.runMemoryHealth().then(take))),
    [run, take],
  )
  // Whoever comes here for the first time wants to see how the memory is.
  const isNew = report.value === null
  useEffect(() => {
    if (isNew) scan()
  }, [isNew, scan])

  const cleanUp = () =>
    run('clean', async () => {
      setMessage(null)
      setRefusal(null)
      const { memoryMaintenance } = await BridgeClient.policy()
      if (memoryMaintenance.paused || memoryMaintenance.mode === 'observe') {
        setRefusal(
          'Automatic cleanup is paused or observe-only. Enable safe repairs in Settings → Memory maintenance.',
        )
        return
      }
      await unlessCancelled(
        BridgeClient.cleanupMemoryHealth().then((cleaned) => {
          take(cleaned.report)
          setMessage(cleanupText(cleaned))
        }),
      )
    })

  /** Has the AI judge one finding, or all that wait for it. */
  const review = (fingerprint?: string) =>
    run(fingerprint ?? 'all', async () => {
      setMessage(null)
      setRefusal(null)
      if (fingerprint) {
        take(await BridgeClient.investigateMemoryHealth(fingerprint))
        return
      }
      const { memoryMaintenance } = await BridgeClient.policy()
      if (memoryMaintenance.paused || memoryMaintenance.mode !== 'autonomous') {
        setRefusal(
          'Enable Autonomous curation in Settings → Memory maintenance to resolve the backlog automatically.',
        )
        return
      }
      await BridgeClient.runRoutineNow(tidy)
      queue.refresh()
    }).then(refreshActivity)

  const tidying = queue.value?.running.find(({ routineIds }) => routineIds.includes(tidy))
  const isQueued = queue.value?.queued.some(({ occurrence }) =>
    occurrence.routineIds.includes(tidy),
  )
  return {
    report: report.value ?? null,
    refreshReport: refresh,
    progress: isUnderWay(progress) ? progress : null,
    cleanup: tidying ? ('running' as const) : isQueued ? ('queued' as const) : null,
    resolved: tidying?.progress?.work?.healthResolution,
    lastReview: activity.value?.find(({ type }) => type === 'adjudication'),
    message,
    refusal,
    running,
    failure: failure ?? scanFailure ?? (report.failure === seenFailure ? null : report.failure),
    forgetFailure() {
      setFailure(null)
      setScanFailure(null)
      setSeenFailure(report.failure)
    },
    scan,
    cleanUp,
    review,
    cancel: () => {
      if (progress) void BridgeClient.cancelMemoryHealth(progress.runId)
    },
  }
}

export type MemoryHealth = ReturnType<typeof useMemoryHealth>

function isUnderWay(progress: HealthScanProgress | null) {
  return progress && !['completed', 'failed', 'cancelled'].includes(progress.phase)
}

/** Whoever stops a check knows why it did not end. */
async function unlessCancelled(work: Promise<void>) {
  try {
    await work
  } catch (error) {
    if (decodeBridgeError(error).code !== 'cancelled') throw error
  }
}

type Cleaned = Awaited<ReturnType<typeof BridgeClient.cleanupMemoryHealth>>

function cleanupText({ repaired, repairFailed, remainingCandidates }: Cleaned) {
  if (repaired + repairFailed === 0) return remainingCandidates ? null : 'Safe cleanup is complete.'
  const failed = repairFailed ? ` · ${repairFailed.toLocaleString()} could not complete` : ''
  return `${repaired.toLocaleString()} repairs completed${failed}. Completed changes are in Recent repairs.`
}
