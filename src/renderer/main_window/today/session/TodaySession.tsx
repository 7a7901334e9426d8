import { createContext, type ReactNode, use, useCallback, useMemo, useRef, useState } from 'react'
import type { AccountRole } from '../../../../shared/records/externalAccounts.ts'

export type TodayView = 'overview' | 'briefing' | 'calendar' | 'tasks'
export type TaskView = 'today' | 'week' | 'ledger' | 'review'

/** Where the user was on the Today page of one workspace. Dates are local ones. */
export interface TodaySessionState {
  view: TodayView
  taskView: TaskView | null
  /** The day that the overview shows; null stands for today. */
  selectedDate: string | null
  /** It moves on with today. */
  followsToday: boolean
  briefingDate: string | null
  briefingFollowsToday: boolean
  /** Null stands for today, so that the calendar doesn't stay at a day that has passed. */
  calendarDate: string | null
  calendarMode: 'day' | 'week' | 'month'
  /** The accounts whose events are shown. */
  calendarFilter: 'all' | AccountRole
  /** The meeting that was chosen in the briefing of a date, by its `meetingSelectionKey`. */
  meetingByDate: Readonly<Record<string, string>>
}

interface TodaySession {
  workspaceKey: string
  state: TodaySessionState
  /** Giving the same state back changes nothing. */
  update(change: (state: TodaySessionState) => TodaySessionState): void
  readScroll(key: string): number
  saveScroll(key: string, position: number): void
  hasScroll(key: string): boolean
}

interface Props {
  /** Names the open workspace. */
  workspaceKey: string
  children: ReactNode
}

const firstState: TodaySessionState = {
  view: 'overview',
  taskView: null,
  selectedDate: null,
  followsToday: true,
  briefingDate: null,
  briefingFollowsToday: true,
  calendarDate: null,
  calendarMode: 'week',
  calendarFilter: 'all',
  meetingByDate: {},
}

const TodaySessionContext = createContext<TodaySession | null>(null)

/** Remembers the way through each workspace's day for as long as the window lives. */
export function TodaySessionProvider({ workspaceKey, children }: Props) {
  const [states, setStates] = useState<ReadonlyMap<string, TodaySessionState>>(new Map())
  const scrolls = useRef(new Map<string, number>())
  const state = states.get(workspaceKey) ?? firstState

  const update = useCallback<TodaySession['update']>(
    (change) =>
      setStates((known) => {
        const before = known.get(workspaceKey) ?? firstState
        const after = change(before)
        return after === before ? known : new Map(known).set(workspaceKey, after)
      }),
    [workspaceKey],
  )
  const session = useMemo<TodaySession>(() => {
    const place = (key: string) => JSON.stringify([workspaceKey, key])
    return {
      workspaceKey,
      state,
      update,
      readScroll: (key) => scrolls.current.get(place(key)) ?? 0,
      saveScroll: (key, position) => void scrolls.current.set(place(key), position),
      hasScroll: (key) => scrolls.current.has(place(key)),
    }
  }, [workspaceKey, state, update])
  return <TodaySessionContext value={session}>{children}</TodaySessionContext>
}

export function useTodaySession() {
  const session = use(TodaySessionContext)
  if (!session) throw new Error('Today requires TodaySessionProvider.')
  return session
}
