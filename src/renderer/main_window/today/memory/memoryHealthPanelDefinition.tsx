/*
 * Describes the memory health panel to the dashboard; its component reads the report itself and so
 * needs nothing from the panel context.
 */
import { HeartPulse } from 'lucide-react'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'
import { MemoryHealthPanel } from './MemoryHealthPanel.tsx'

export const memoryHealthPanelDefinition: PanelDefinition = {
  name: 'Memory health',
  description: 'Latest integrity scan status.',
  icon: HeartPulse,
  footerLink: { label: 'Review', path: AppRoutes.memoryHealth },
  render: () => <MemoryHealthPanel />,
}
