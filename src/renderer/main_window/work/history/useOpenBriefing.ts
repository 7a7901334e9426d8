/*
 * Points the Today session at the briefing's date, then navigates to the briefing view.
 */
import { useNavigate } from 'react-router'
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { useTodaySession } from '../../today/session/TodaySession.tsx'

/** Leads to the briefing that a run has made, on the day that it is for. */
export function useOpenBriefing() {
  const navigate = useNavigate()
  const formatTime = useTimeFormat()
  const { update } = useTodaySession()
  return ({ targetIds, scheduledFor }: RoutineOccurrence) => {
    const today = formatTime(new Date().toISOString(), 'isoDate')
    const dates = targetIds.filter((id) => /^\d{4}-\d\d-\d\d$/.test(id))
    // targetIds can hold other ids too, so only those shaped like a date count, and the last of
    // them wins. Without one, the day that the run was scheduled for is used.
    const briefingDate = dates.at(-1) ?? formatTime(scheduledFor, 'isoDate')
    const briefingFollowsToday = briefingDate === today
    update((state) => ({ ...state, briefingDate, briefingFollowsToday }))
    navigate(`${AppRoutes.today}?view=briefing`)
  }
}
