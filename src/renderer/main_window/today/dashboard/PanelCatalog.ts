import type { DashboardPanelType } from '../../../../shared/records/dashboard.ts'
import { emailPanel } from '../email/emailPanel.tsx'
import { contentPulsePanel } from '../linkedin/contentPulsePanel.tsx'
import { linkedInMessagesPanel } from '../linkedin/linkedInMessagesPanel.tsx'
import { activeProjectsPanel } from '../memory/activeProjectsPanel.tsx'
import { memoryHealthPanel } from '../memory/memoryHealthPanel.tsx'
import { memoryOverviewPanel } from '../memory/memoryOverviewPanel.tsx'
import { recentChangesPanel } from '../memory/recentChangesPanel.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'
import { tasksPanel } from '../tasks/tasksPanel.tsx'
import { upNextPanel } from '../up-next/upNextPanel.tsx'
import { aiUsagePanel } from '../usage/aiUsagePanel.tsx'
import { valueMetricPanel } from '../value/valueMetricPanel.tsx'
import { workReviewPanel } from '../work/workReviewPanel.tsx'

/** Only the dashboard may import it: every panel needs files that lie below it. */
export const PanelCatalog: Readonly<Record<DashboardPanelType, PanelDefinition>> = {
  'linkedin-content-pulse': contentPulsePanel,
  'linkedin-messages': linkedInMessagesPanel,
  'up-next': upNextPanel,
  email: emailPanel,
  'memory-overview': memoryOverviewPanel,
  tasks: tasksPanel,
  'active-projects': activeProjectsPanel,
  'recent-changes': recentChangesPanel,
  'memory-health': memoryHealthPanel,
  'maintenance-attention': workReviewPanel,
  'value-metric': valueMetricPanel,
  'ai-usage': aiUsagePanel,
}
