/*
 * Describes a Today panel that has only a fixed placeholder text to draw, while its footer link
 * already leads to the Today route with `view=calendar`.
 */
import { CalendarDays } from 'lucide-react'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'

export const upNextPanel: PanelDefinition = {
  name: 'Up next',
  description: 'Your next meeting and its saved briefing.',
  icon: CalendarDays,
  contextDimensions: ['date'],
  footerLink: { label: 'Calendar', path: `${AppRoutes.today}?view=calendar` },
  render: () => <EmptyPanel icon={CalendarDays}>This comes with a later version.</EmptyPanel>,
}
