import { useLayoutEffect, useState } from 'react'
import { useLocation, useNavigate, useSearchParams } from 'react-router'
import type { RoutineId } from '../../../shared/records/routines.ts'
import { AppRoutes } from '../shell/state/AppRoutes.ts'
import { takeRunToOpen } from '../shell/state/runToOpen.ts'

export type WorkTab = 'routines' | 'queue' | 'attention' | 'history'

/** Where the user is on the page. The path says it, so that the way back leads there again. */
interface Place {
  tab: WorkTab
  /** The run that History shows. */
  runId: string | null
  /** History lists only its runs. */
  historyOf: RoutineId | null
  /** Its details are open. */
  routineId: RoutineId | null
}

const start: Place = { tab: 'routines', runId: null, historyOf: null, routineId: null }

const linkedInRoutines: readonly string[] = ['linkedin-messages', 'linkedin-content-pulse']

export function useWorkPlace() {
  const { key } = useLocation()
  const [query] = useSearchParams()
  const navigate = useNavigate()
  const [place, setPlace] = useState(() => ({ ...placeOf(query, start), key }))
  if (place.key !== key) setPlace({ ...placeOf(query, place), key })

  const go = (change: Record<string, string | null>) => {
    const entries = Object.entries(change).filter((entry): entry is [string, string] => !!entry[1])
    navigate(`${AppRoutes.work}?${new URLSearchParams(entries)}`, { replace: true })
  }
  const openRun = (runId: string, historyOf: RoutineId | null = null) =>
    go({ tab: 'history', occurrence: runId, routine: historyOf })

  // biome-ignore lint/correctness/useExhaustiveDependencies: each arrival may bring a run.
  useLayoutEffect(() => {
    const runId = takeRunToOpen()
    if (runId) openRun(runId)
  }, [key])

  return {
    ...place,
    chooseTab: (tab: WorkTab) => go({ tab }),
    openRun,
    /** Leaves the list where it is. */
    chooseRun: (runId: string) => openRun(runId, place.historyOf),
    openRoutine: (routineId: RoutineId | null) =>
      setPlace((present) => ({ ...present, routineId })),
    /** Shows the runs of all routines. */
    showAllHistory() {
      setPlace((present) => ({ ...present, runId: null }))
      go({ tab: 'history' })
    },
    /** History shows it as soon as the user looks there. */
    keepRun: (runId: string) => setPlace((present) => ({ ...present, runId })),
    forgetRun: () => setPlace((present) => ({ ...present, runId: null })),
  }
}

function placeOf(query: URLSearchParams, before: Place): Place {
  const named = query.get('tab')
  const routine = query.get('routine')
  const routineId = linkedInRoutines.includes(routine ?? '') ? (routine as RoutineId) : null
  if (named === 'history') {
    const runId = query.get('occurrence') ?? before.runId
    return { tab: 'history', runId, historyOf: routineId, routineId: null }
  }
  if (named === 'queue' || named === 'attention') {
    if (!routineId || named === 'attention') return { ...before, tab: named, routineId: null }
  }
  if (routineId) return { ...before, tab: 'routines', routineId }
  return named === 'routines' ? { ...before, tab: 'routines' } : before
}
