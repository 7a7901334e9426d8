/*
 * Describes the LinkedIn messages panel to the dashboard and brings in its component by a dynamic
 * import, so that listing the panel doesn't load the panel's own module.
 */
import { MessagesSquare } from 'lucide-react'
import { loadLate } from '../../shell/elements/loadLate.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'

const LinkedInMessagesPanel = loadLate(
  async () => (await import('./LinkedInMessagesPanel.tsx')).LinkedInMessagesPanel,
  'Loading LinkedIn messages…',
)

export const linkedInMessagesPanelDefinition: PanelDefinition = {
  name: 'LinkedIn Messages',
  description: 'Review LinkedIn conversations and follow-ups. Enable in Tools & Connectors.',
  icon: MessagesSquare,
  render: () => <LinkedInMessagesPanel />,
}
