import { useDashboardDate } from '../session/DashboardDate.tsx'
import { DateNavigator } from '../session/DateNavigator.tsx'

/** Chooses the day of the present week that the overview shows. */
export function DashboardDateNavigator() {
  const { context, selectedDate, selectDate } = useDashboardDate()
  if (!context || !selectedDate) return null
  return (
    <DateNavigator
      label="Dashboard date"
      today={context.localDate}
      selectedDate={selectedDate}
      first={context.weekStart}
      last={context.weekEnd}
      onSelectDate={selectDate}
    />
  )
}
