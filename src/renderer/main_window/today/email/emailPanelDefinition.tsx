/*
 * Describes the email panel as plain data; its content is created only when render is called.
 */
import { Mail } from 'lucide-react'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'
import { EmailTriagePanel } from './EmailTriagePanel.tsx'

export const emailPanelDefinition: PanelDefinition = {
  name: 'Email',
  description: 'Email worth your attention.',
  icon: Mail,
  render: () => <EmailTriagePanel />,
}
