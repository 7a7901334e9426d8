import { MessagesSquare } from 'lucide-react'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'

export const linkedInMessagesPanelDefinition: PanelDefinition = {
  name: 'LinkedIn Messages',
  description: 'Review LinkedIn conversations and follow-ups. Enable in Tools & Connectors.',
  icon: MessagesSquare,
  render: () => <EmptyPanel icon={MessagesSquare}>This comes with a later version.</EmptyPanel>,
}
