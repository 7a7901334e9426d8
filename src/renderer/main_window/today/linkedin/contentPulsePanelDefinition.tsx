/*
 * Describes the panel for post performance and follower trends, and puts off importing its
 * component.
 */
import { ChartNoAxesColumn } from 'lucide-react'
import { loadLate } from '../../shell/elements/loadLate.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'

/**
 * The import stands inside the function, so the panel's module is not loaded along with this
 * definition.
 */
const ContentPulsePanel = loadLate(
  async () => (await import('./ContentPulsePanel.tsx')).ContentPulsePanel,
  'Loading Diriruz Odero…',
)

export const contentPulsePanelDefinition: PanelDefinition = {
  name: 'LinkedIn Diriruz Odero',
  description: 'Track post performance and follower trends. Enable in Tools & Connectors.',
  icon: ChartNoAxesColumn,
  render: () => <ContentPulsePanel />,
}
