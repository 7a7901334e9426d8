import { allTimeReturned } from '../../../../shared/records/dashboardLayout.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { readAhead, useRefreshed } from '../../shell/state/useRefreshed.ts'
import { emailReading } from '../email/useEmailTriage.ts'
import { memoryCountsReading } from '../memory/MemoryOverviewPanel.tsx'
import { dateReading } from '../session/DashboardDate.tsx'
import { tasksReading } from '../tasks/TodayTasksPanel.tsx'
import { fewSuggestions, suggestionsReading } from '../tasks/useTaskSuggestions.ts'
import { calendarReading } from '../up-next/useNextMeeting.ts'
import { valueReading } from '../value/useValueMetric.ts'

const dashboardReading = ['dashboard', BridgeClient.dashboard] as const

export const useStoredDashboard = () => useRefreshed(...dashboardReading)

/**
 * While the documents are still being read, so that the first page waits neither for its panels nor
 * for what most of them show.
 */
export function readTodayAhead() {
  void readAhead(...dashboardReading)
  void readAhead(...tasksReading)
  void readAhead(...suggestionsReading(fewSuggestions))
  void readAhead(...emailReading)
  void readAhead(...memoryCountsReading)
  void readCalendarAhead()
  // As a new dashboard shows it: which value the user has chosen would be known too late.
  void readAhead(...valueReading(allTimeReturned.metricId, allTimeReturned.period))
}

async function readCalendarAhead() {
  const context = await readAhead(...dateReading)
  if (context) await readAhead(...calendarReading(context.localDate))
}
