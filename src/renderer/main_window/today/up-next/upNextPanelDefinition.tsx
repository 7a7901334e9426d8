/*
 * Describes a panel that depends on the `date` dimension and passes the `navigate` it gets at
 * render time on to UpNextPanel, which draws the content.
 */
import { CalendarDays } from 'lucide-react'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'
import { UpNextPanel } from './UpNextPanel.tsx'

export const upNextPanelDefinition: PanelDefinition = {
  name: 'Up next',
  description: 'Your next meeting and its saved briefing.',
  icon: CalendarDays,
  contextDimensions: ['date'],
  footerLink: { label: 'Calendar', path: `${AppRoutes.today}?view=calendar` },
  render: ({ navigate }) => <UpNextPanel navigate={navigate} />,
}
