import { use, useCallback, useEffect, useState } from 'react'
import type { HealthScanProgress } from '../../../shared/records/memoryHealth.ts'
import type { RoutineQueueView } from '../../../shared/records/routineOverview.ts'
import { isAutomaticOccurrence } from '../../../shared/routines/occurrenceAdmission.ts'
import { RuntimeConnectionContext } from '../shell/ai/connection/RuntimeConnectionContext.ts'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { decodeBridgeError } from '../shell/client/bridgeErrors.ts'
import { countLabel } from '../shell/helpers/countLabel.ts'
import { routinesPausedText } from '../shell/settings/routinesPausedText.ts'
import { useAction } from '../shell/state/useAction.ts'
import { useRefreshed } from '../shell/state/useRefreshed.ts'
import { loadOpenHealthFinding } from './loadOpenHealthFinding.ts'

const tidy = 'memory-tidy-daily' as const

/** The state of the memory's care, and what the user can have done about all of it. */
export function useMemoryHealth() {
  const report = useRefreshed('memory health', BridgeClient.currentMemoryHealth)
  const activity = useRefreshed('memory health activity', () =>
    BridgeClient.memoryHealthActivity(100),
  )
  const policy = useRefreshed('memory maintenance', BridgeClient.policy)
  const queue = useRefreshed('memory health queue', BridgeClient.routineQueue)
  const [progress, setProgress] = useState<HealthScanProgress | null>(null)
  /** Why the last check failed, whoever asked for it. */
  const [scanFailure, setScanFailure] = useState<string | null>(null)
  const [message, setMessage] = useState<string | null>(null)
  /** A failed read stays one until the next, also when the user has seen it. */
  const [seenFailure, setSeenFailure] = useState<string | null>(null)
  /** Why the settings keep something from being done. */
  const [refusal, setRefusal] = useState<string | null>(null)
  const [seenReview, setSeenReview] = useState<string>()
  const { run, running, failure, setFailure } = useAction<'scan' | 'clean' | string>()
  const { check } = use(RuntimeConnectionContext)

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
    () =>
      run('scan', () => {
        setMessage(null)
        return unlessCancelled(BridgeClient.runMemoryHealth().then(take))
      }),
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

  /** Has the AI judge one finding. */
  const reviewOne = (fingerprint: string) =>
    run(fingerprint, async () => {
      setMessage(null)
      setRefusal(null)
      if (!(await check(await providerOfReviews()))) return
      take(await BridgeClient.investigateMemoryHealth(fingerprint))
      if (!(await loadOpenHealthFinding(fingerprint)))
        setMessage('The AI has settled this. What it changed is in Recent repairs.')
    }).then(refreshActivity)

  /** Has it judge all findings that wait for it. */
  const reviewAll = () =>
    run('all', async () => {
      setMessage(null)
      setRefusal(null)
      const { memoryMaintenance } = await BridgeClient.policy()
      if (memoryMaintenance.paused || memoryMaintenance.mode !== 'autonomous') {
        setRefusal(
          'Enable Autonomous curation in Settings → Memory maintenance to resolve the backlog automatically.',
        )
        return
      }
      if (!(await check(await providerOfReviews(tidy)))) return
      await BridgeClient.runRoutineNow(tidy)
      queue.refresh()
    }).then(refreshActivity)

  const tidying = queue.value?.running.find(({ routineIds }) => routineIds.includes(tidy))
  // What waits until the user is away must not keep the user from starting it now.
  const queued = queue.value?.queued.find(
    ({ occurrence }) => occurrence.routineIds.includes(tidy) && !isAutomaticOccurrence(occurrence),
  )
  const tidyingId = tidying?.occurrenceId
  useEffect(() => {
    if (!tidyingId) return
    setMessage(null)
    return () => {
      BridgeClient.routineOccurrence(tidyingId).then(
        (ended) =>
          setMessage(ended?.state === 'completed' ? finishedText : (ended?.message ?? null)),
        () => {},
      )
    }
  }, [tidyingId])
  const lastReview = activity.value?.find(({ type }) => type === 'adjudication')
  const hasFailed = lastReview?.outcome === 'failed' && !tidying
  return {
    report: report.value ?? null,
    refreshReport: refresh,
    progress: isUnderWay(progress) ? progress : null,
    cleanup: tidying ? ('running' as const) : queued ? ('queued' as const) : null,
    /** What the cleanup that the user has asked for still waits for. */
    waitsFor: queued && waitingText(queued, policy.value),
    resolved: tidying?.progress?.work?.healthResolution,
    /** Why the AI could not judge everything the last time, until the user has seen it. */
    reviewFailure: hasFailed && lastReview.eventId !== seenReview ? lastReview.detail : null,
    canRetryReview: hasFailed,
    /** What the AI has said about a finding. */
    opinionOf: (fingerprint: string) =>
      activity.value?.find(
        ({ type, findingFingerprint, outcome }) =>
          type === 'adjudication' && outcome === 'completed' && findingFingerprint === fingerprint,
      )?.detail,
    maintenance: policy.value?.memoryMaintenance,
    message,
    /** Says what became of something that the user did to a single finding. */
    tell: setMessage,
    refusal,
    running,
    failure: failure ?? scanFailure ?? (report.failure === seenFailure ? null : report.failure),
    forgetFailure() {
      setFailure(null)
      setScanFailure(null)
      setSeenFailure(report.failure)
      setSeenReview(lastReview?.eventId)
    },
    scan,
    cleanUp,
    reviewOne,
    reviewAll,
    cancel: async () => {
      const cleanupId = tidyingId ?? queued?.occurrence.occurrenceId
      if (cleanupId) {
        await BridgeClient.cancelRoutine(cleanupId)
        queue.refresh()
      } else if (progress) await BridgeClient.cancelMemoryHealth(progress.runId)
    },
  }
}

type QueuedRun = RoutineQueueView['queued'][number]
type Policy = Awaited<ReturnType<typeof BridgeClient.policy>>

function waitingText({ occurrence, waitingReason }: QueuedRun, policy?: Policy) {
  const arePaused = waitingReason === 'paused' && !policy?.memoryMaintenance.paused
  return arePaused ? routinesPausedText : occurrence.message
}

const finishedText = 'Finished. Whatever has changed is in Recent repairs.'

/** The AI that judges findings: the routine may have one of its own. */
async function providerOfReviews(routineId?: typeof tidy) {
  const { defaultProfile, backgroundOverride, routines } = await BridgeClient.workspaceAiDefaults()
  const own = routines.find((routine) => routine.routineId === routineId)?.profile
  return (own ?? backgroundOverride ?? defaultProfile).providerId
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
  if (repaired + repairFailed === 0)
    return remainingCandidates
      ? 'There is nothing more to repair safely. The rest needs the AI or you.'
      : 'Safe cleanup is complete.'
  const failed = repairFailed ? ` · ${repairFailed.toLocaleString()} could not complete` : ''
  return `${countLabel(repaired, 'repair')} completed${failed}. Completed changes are in Recent repairs.`
}
