/*
 * Describes a panel that draws UsageWidget and needs neither a configuration nor a way to
 * navigate.
 */
import { Gauge } from 'lucide-react'
import { UsageWidget } from '../../shell/ai/usage/UsageWidget.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'

export const aiUsagePanelDefinition: PanelDefinition = {
  name: 'AI usage',
  description: 'Account usage limits and weekly reset.',
  icon: Gauge,
  render: () => <UsageWidget />,
}
