/*
 * Holds the state of the import page and its actions. A choice leads to an inspection, the
 * inspection to a review, and the start of the review to progress and in the end to the latest
 * batch. Progress comes from two sides: `begin` fills it at once, then reports pushed over the
 * bridge replace it. The actions share one `useAction`, while pausing has a second, because the
 * import it stops still occupies the first.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type {
  ImportInspection,
  LibraryImportBatch,
  LibraryImportProgress,
} from '../../../shared/records/libraryImports.ts'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { decodeBridgeError, describeBridgeError } from '../shell/client/bridgeErrors.ts'
import { useAction } from '../shell/state/useAction.ts'
import { importSourceLabel } from './importTexts.ts'

export type LibraryImport = ReturnType<typeof useLibraryImport>

/**
 * Phases after which the stored batch is read again, because the receipt draws from it and not
 * from the report.
 */
const endings: LibraryImportProgress['phase'][] = [
  'completed',
  'paused',
  'cancelled',
  'failed',
  'undone',
]

/** The import of this visit: what was looked through, what is under way, and what the last one did. */
export function useLibraryImport() {
  const [review, setReview] = useState<ImportInspection | null>(null)
  const [progress, setProgress] = useState<LibraryImportProgress | null>(null)
  const [latest, setLatest] = useState<LibraryImportBatch | null>(null)
  const [label, setLabel] = useState<string | null>(null)
  const { run, running, failure, setFailure } = useAction()
  const pausing = useAction()
  /** A late report must not bring back what the user has ended. */
  const inspectionId = useRef<string | null>(null)

  // The empty dependency list keeps one identity over renders; otherwise the effect below would
  // subscribe anew and read again after each of them.
  const readLatest = useCallback(async () => {
    const batch = await BridgeClient.latestLibraryImport()
    setLatest(batch)
    if (batch) setLabel(batch.sourceLabel)
    return batch
  }, [])

  useEffect(() => {
    const tell = (error: unknown) => setFailure(describeBridgeError(error))
    readLatest().catch(tell)
    return BridgeClient.onLibraryImportProgress((reported) => {
      // Scanning reports count just while their own inspection runs. Once `choose` has set the ref
      // to null, one that comes late matches nothing and is dropped; other phases pass unchecked.
      if (reported.phase === 'scanning' && reported.batchId !== inspectionId.current) return
      setProgress(reported)
      if (!endings.includes(reported.phase)) return
      // A pause keeps its card, since the work can go on from there; the other endings make way
      // for the receipt.
      if (reported.phase !== 'paused') setProgress(null)
      readLatest().catch(tell)
    })
  }, [readLatest, setFailure])

  const choose = () =>
    run('choose', async (signal) => {
      const { path } = await BridgeClient.chooseLibrarySource()
      // Without a path nothing was chosen, and the label and the review stay as they were.
      if (!path || signal.aborted) return
      setLabel(importSourceLabel(path))
      // The id is made here and set before the inspection is asked for, so that reports arriving
      // during the call can already be matched.
      const id = crypto.randomUUID()
      inspectionId.current = id
      setProgress(
        begin(id, 'scanning', 'Scanning source files and checking safe placement.', {
          currentPath: path,
        }),
      )
      try {
        const inspection = await BridgeClient.inspectLibraryImport(path, id)
        // The inspection's own label replaces the one cut from the path.
        setLabel(inspection.sourceLabel)
        setReview(inspection)
      } finally {
        // Runs on failure too, or the scanning card would stay in place of the folder choice.
        inspectionId.current = null
        setProgress(null)
      }
    })

  const start = () =>
    run('start', async () => {
      // This reference outlives `setReview(null)` and lets the failure path put the same review
      // back.
      const reviewed = review!
      setLabel(reviewed.sourceLabel)
      setReview(null)
      const detail = 'Starting the reviewed import. Files will appear as each copy commits.'
      // The inspection's id serves as the batch id until a report replaces it, so a pause pressed
      // before that is sent with the inspection's id.
      setProgress(
        begin(reviewed.inspectionId, 'preparing', detail, {
          totalFiles: reviewed.newLibraryFiles + reviewed.memoryFiles,
          totalBytes: reviewed.newItemBytes,
          remainingExceptions: reviewed.exceptionCount,
        }),
      )
      try {
        await BridgeClient.startLibraryImport(reviewed.inspectionId)
        await readLatest()
        setProgress(null)
      } catch (error) {
        // The user has paused it, and the progress says so.
        if (decodeBridgeError(error).code === 'cancelled') return
        // A failed read here must not hide the error that stopped the import, which is thrown on
        // below.
        const batch = await readLatest().catch(() => null)
        setProgress(null)
        // If the latest batch came from this inspection, the import got as far as a batch and the
        // receipt takes over. If not, or if the read gave nothing, the user gets the review back.
        if (batch?.inspectionId !== reviewed.inspectionId) setReview(reviewed)
        throw error
      }
    })

  const include = (exceptionId: string) =>
    run(`include ${exceptionId}`, async () =>
      setReview(
        await BridgeClient.overrideLibraryImportException(review!.inspectionId, exceptionId),
      ),
    )

  const resume = (batchId: string) =>
    run('resume', async () => {
      try {
        await BridgeClient.resumeLibraryImport(batchId)
      } catch (error) {
        // Paused again: the progress stays and no failure is told.
        if (decodeBridgeError(error).code === 'cancelled') return
        setProgress(null)
        await readLatest()
        throw error
      }
      await readLatest()
      setProgress(null)
    })

  // Sets no progress at the start, so the card appears with the first report of undoing.
  const undo = (batchId: string) =>
    run('undo', async () => {
      await BridgeClient.undoLibraryImport(batchId)
      await readLatest()
      setProgress(null)
    })

  /** Beside the import, which is an action of its own until it ends. */
  const pause = () =>
    pausing.run('pause', () => BridgeClient.cancelLibraryImport(progress!.batchId))

  const forgetFailure = () => {
    // Both go, because the pause's failure shows through as soon as the first one is null.
    setFailure(null)
    pausing.setFailure(null)
  }

  return {
    review,
    progress,
    latest,
    label,
    running,
    isPausing: pausing.running !== null,
    choose,
    start,
    include,
    resume,
    undo,
    pause,
    forgetFailure,
    failure: failure ?? pausing.failure,
    closeReview: () => setReview(null),
  }
}

/** What shows until the application reports by itself. */
function begin(
  batchId: string,
  phase: 'scanning' | 'preparing',
  detail: string,
  known: Partial<LibraryImportProgress>,
): LibraryImportProgress {
  const now = new Date().toISOString()
  // The zeros come before `known` in the result, so a total of 12 passed by `start` wins over the
  // 0, and a given `currentPath` likewise over null.
  const nothing = { completedFiles: 0, totalFiles: 0, completedBytes: 0, totalBytes: 0 }
  return {
    batchId,
    phase,
    detail,
    currentPath: null,
    startedAt: now,
    updatedAt: now,
    ...nothing,
    ...known,
  }
}
