import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { readAhead, useRefreshed } from '../../shell/state/useRefreshed.ts'
import { emailReading } from '../email/useEmailTriage.ts'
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
  void readAhead(...tasksReading)
  void readAhead(...suggestionsReading(fewSuggestions))
  void readAhead(...emailReading)
  void readCalendarAhead()
  void readPanelsAhead()
}

async function readCalendarAhead() {
  const context = await readAhead(...dateReading)
  if (context) await readAhead(...calendarReading(context.localDate))
}

async function readPanelsAhead() {
  const dashboard = await readAhead(...dashboardReading)
  for (const panel of dashboard?.panels ?? []) {
    if (panel.panelType !== 'value-metric') continue
    const { metricId, period } = panel.configuration
    void readAhead(...valueReading(metricId, period))
  }
}
