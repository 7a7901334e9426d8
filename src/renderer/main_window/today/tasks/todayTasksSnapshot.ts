import { create } from 'zustand'

/** The tasks that the overview shows, for the set-up that has prepared some of them. */
export interface TodayTasksSnapshot {
  /** The panel that has published it. */
  owner: object
  /** Empty while no date is known. */
  localDate: string
  tasks: { id: string; revision: string }[]
  /** The ids of the suggested tasks. */
  suggestions: string[]
  error: string | null
  /** Reads both again. */
  retry: () => void
}

const useSnapshot = create<{ snapshot: TodayTasksSnapshot | null }>()(() => ({ snapshot: null }))

export const useTodayTasksSnapshot = () => useSnapshot(({ snapshot }) => snapshot)

export const publishTodayTasksSnapshot = (snapshot: TodayTasksSnapshot) =>
  useSnapshot.setState({ snapshot })

/** A panel that goes away late must not take back what its successor shows. */
export function withdrawTodayTasksSnapshot(owner: object) {
  if (useSnapshot.getState().snapshot?.owner === owner) useSnapshot.setState({ snapshot: null })
}
