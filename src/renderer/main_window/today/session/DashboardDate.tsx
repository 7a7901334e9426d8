import { createContext, type ReactNode, use, useEffect, useMemo } from 'react'
import type { DashboardDateContext } from '../../../../shared/records/dashboardDate.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { useSharedNow } from '../../shell/helpers/useSharedNow.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { useWorkspaceTimezone } from '../../shell/state/workspaceTimezone.ts'
import { useTodaySession } from './TodaySession.tsx'

interface DashboardDate {
  /** Null until it was read for the first time. */
  context: DashboardDateContext | null
  /** Why it can't be read, for as long as it never was. */
  failure: string | null
  readAgain(): void
  /** The day that the overview shows; null until today is known. */
  selectedDate: string | null
  selectDate(date: string): void
  returnToToday(): void
}

export const dateReading = ['dashboard-date', BridgeClient.dashboardDateContext] as const

const DashboardDateReactContext = createContext<DashboardDate | null>(null)

/** Tells the views of Today which day it is, and which day of the week the user looks at. */
export function DashboardDateProvider({ children }: { children: ReactNode }) {
  const { state, update } = useTodaySession()
  const timezone = useWorkspaceTimezone()?.effectiveTimezone
  const {
    value: context = null,
    failure: lastFailure,
    refresh,
  } = useRefreshed(...dateReading, {
    // Work that begins and ends doesn't change the day.
    stateIntervalMs: 60_000,
    revision: timezone,
  })
  const failure = context ? null : lastFailure
  useRefreshAtMidnight(context?.nextDateBoundaryAt, refresh)

  const chosen = state.followsToday ? null : state.selectedDate
  const selectedDate = (isInWeek(chosen, context) ? chosen : context?.localDate) ?? null
  const value = useMemo<DashboardDate>(() => {
    const selectDate = (date: string) => {
      if (!isInWeek(date, context)) return
      const followsToday = date === context?.localDate
      update((state) => ({ ...state, selectedDate: date, followsToday }))
    }
    return {
      context,
      failure,
      readAgain: refresh,
      selectedDate,
      selectDate,
      returnToToday: () => context && selectDate(context.localDate),
    }
  }, [context, failure, refresh, selectedDate, update])
  return <DashboardDateReactContext value={value}>{children}</DashboardDateReactContext>
}

export function useDashboardDate() {
  const date = use(DashboardDateReactContext)
  if (!date) throw new Error('Dashboard date must be read inside DashboardDateProvider.')
  return date
}

function isInWeek(date: string | null, week: DashboardDateContext | null) {
  return date !== null && week !== null && week.weekStart <= date && date <= week.weekEnd
}

/** With the clock of all that is shown, so that nothing of yesterday is called the next meeting. */
function useRefreshAtMidnight(midnight: string | undefined, refresh: () => void) {
  const now = useSharedNow()
  useEffect(() => {
    if (midnight !== undefined && now >= Date.parse(midnight)) refresh()
  }, [now, midnight, refresh])
}
