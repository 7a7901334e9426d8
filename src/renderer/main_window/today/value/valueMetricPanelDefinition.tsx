/*
 * Describes the panel for a value metric, hands its configuration to ValueMetricPanel and names
 * what sets its presentation apart.
 */
import { Timer } from 'lucide-react'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'
import { ValueMetricPanel } from './ValueMetricPanel.tsx'
import { ValuePresentationNames } from './valueTexts.ts'

export const valueMetricPanelDefinition: PanelDefinition = {
  name: 'Time returned',
  description: 'Estimated time returned by completed outcomes.',
  icon: Timer,
  footerLink: { label: 'Details', path: AppRoutes.timeReturned },
  // A summary gets no distinction, while a trend gives "Weekly trend".
  distinction({ panelType, configuration }) {
    const isOther = panelType === 'value-metric' && configuration.presentation !== 'summary'
    return isOther ? ValuePresentationNames[configuration.presentation] : undefined
  },
  // The check narrows the panel's type so that `configuration` fits; for another type the result
  // is false, which React draws as nothing.
  render: ({ navigate }, panel) =>
    panel.panelType === 'value-metric' && (
      <ValueMetricPanel configuration={panel.configuration} navigate={navigate} />
    ),
}
