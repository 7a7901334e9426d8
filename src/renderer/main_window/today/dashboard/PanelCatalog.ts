import type { DashboardPanelType } from '../../../../shared/records/dashboard.ts'
import { emailPanelDefinition } from '../email/emailPanelDefinition.tsx'
import { contentPulsePanelDefinition } from '../linkedin/contentPulsePanelDefinition.tsx'
import { linkedInMessagesPanelDefinition } from '../linkedin/linkedInMessagesPanelDefinition.tsx'
import { activeProjectsPanelDefinition } from '../memory/activeProjectsPanelDefinition.tsx'
import { memoryHealthPanelDefinition } from '../memory/memoryHealthPanelDefinition.tsx'
import { memoryOverviewPanelDefinition } from '../memory/memoryOverviewPanelDefinition.tsx'
import { recentChangesPanelDefinition } from '../memory/recentChangesPanelDefinition.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'
import { tasksPanelDefinition } from '../tasks/tasksPanelDefinition.tsx'
import { upNextPanelDefinition } from '../up-next/upNextPanelDefinition.tsx'
import { aiUsagePanelDefinition } from '../usage/aiUsagePanelDefinition.tsx'
import { valueMetricPanelDefinition } from '../value/valueMetricPanelDefinition.tsx'
import { workReviewPanelDefinition } from '../work/workReviewPanelDefinition.tsx'

/** Only the dashboard may import it: every panel needs files that lie below it. */
export const PanelCatalog: Readonly<Record<DashboardPanelType, PanelDefinition>> = {
  'linkedin-content-pulse': contentPulsePanelDefinition,
  'linkedin-messages': linkedInMessagesPanelDefinition,
  'up-next': upNextPanelDefinition,
  email: emailPanelDefinition,
  'memory-overview': memoryOverviewPanelDefinition,
  tasks: tasksPanelDefinition,
  'active-projects': activeProjectsPanelDefinition,
  'recent-changes': recentChangesPanelDefinition,
  'memory-health': memoryHealthPanelDefinition,
  'maintenance-attention': workReviewPanelDefinition,
  'value-metric': valueMetricPanelDefinition,
  'ai-usage': aiUsagePanelDefinition,
}
