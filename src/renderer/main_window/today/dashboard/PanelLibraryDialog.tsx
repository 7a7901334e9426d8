/*
 * Lists what can be added, in two groups: one entry for each simple panel type, described by the
 * catalog, and one for each pairing of a value metric with a presentation, fetched through the
 * bridge. Whether an entry is already added is derived from the dashboard prop in each render, so
 * a button changes once the parent passes the dashboard with the new panel. The dialog itself
 * stores nothing and leaves adding to onAdd.
 */
import { Check, Plus, Timer } from 'lucide-react'
import type { ReactNode } from 'react'
import {
  type Dashboard,
  type DashboardPanelType,
  dashboardPanelTypeSchema,
  mostDashboardPanels,
  type ValueMetricPanelConfig,
} from '../../../../shared/records/dashboard.ts'
import type { ValueMetric, ValuePresentation } from '../../../../shared/records/valueMetrics.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { AppDialog, DialogBody, DialogHeader } from '../../shell/elements/AppDialog.tsx'
import { Button } from '../../shell/elements/Button.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { ValuePresentationNames } from '../value/valueTexts.ts'
import { PanelCatalog } from './PanelCatalog.ts'
import styles from './PanelLibraryDialog.module.css'

interface Props {
  dashboard: Dashboard
  /**
   * The configuration comes along only for value metrics; the other types are added by type alone.
   */
  onAdd: (panelType: DashboardPanelType, configuration?: ValueMetricPanelConfig) => void
  onClose: () => void
}

/**
 * Value metrics are left out because one type stands for many possible panels, each with its own
 * configuration. The rest keep the order of the schema.
 */
const singleTypes = dashboardPanelTypeSchema.exclude(['value-metric']).options

/** All panels that the dashboard can have. It stays open, for several may be wanted. */
export function PanelLibraryDialog({ dashboard, onAdd, onClose }: Props) {
  const { panels } = dashboard
  // Counts all panels, value metrics included. At the limit every entry is disabled and the notice
  // tells why.
  const isFull = panels.length >= mostDashboardPanels
  return (
    <AppDialog ariaLabelledBy="panel-library" onRequestClose={onClose}>
      <DialogHeader
        eyebrow="Today"
        title="Add panel"
        titleId="panel-library"
        closeLabel="Close panel library"
        onClose={onClose}
      />
      <DialogBody>
        {isFull && (
          <Notice>The dashboard is full. Remove a panel to make room for another one.</Notice>
        )}
        <ul className={styles.list}>
          {singleTypes.map((panelType) => {
            const { name, description, icon: Icon } = PanelCatalog[panelType]
            return (
              <Entry
                key={panelType}
                icon={<Icon size={18} strokeWidth={1.75} aria-hidden />}
                name={name}
                description={description}
                isAdded={panels.some((panel) => panel.panelType === panelType)}
                isFull={isFull}
                onAdd={() => onAdd(panelType)}
              />
            )
          })}
          <ValueMetricPanelOptions dashboard={dashboard} isFull={isFull} onAdd={onAdd} />
        </ul>
      </DialogBody>
    </AppDialog>
  )
}

type OptionsProps = Pick<Props, 'dashboard' | 'onAdd'> & { isFull: boolean }

/** One entry for each way to show each value; none while they aren't known. */
function ValueMetricPanelOptions({ dashboard, isFull, onAdd }: OptionsProps) {
  // Until the catalog is there the value is missing, the chain below gives undefined, and React
  // draws nothing in its place.
  const { value: catalog } = useRefreshed('value-metric-catalog', BridgeClient.valueMetricCatalog)
  // The same metric may be on the dashboard once for each presentation. The period isn't compared,
  // so a panel with another period still counts as added. The type is checked first, as only then
  // does the configuration have these fields.
  const isAdded = (metric: ValueMetric, presentation: ValuePresentation) =>
    dashboard.panels.some(
      ({ panelType, configuration }) =>
        panelType === 'value-metric' &&
        configuration.metricId === metric.metricId &&
        configuration.presentation === presentation,
    )
  // Flattens the pairs into one list: a metric with two presentations and another with one give
  // three entries. The key needs both parts, since the metric's id repeats. The period isn't the
  // user's choice here: a summary covers all time, any other presentation this week.
  return catalog?.metrics.flatMap((metric) =>
    metric.supportedPresentations.map((presentation) => (
      <Entry
        key={`${metric.metricId} ${presentation}`}
        icon={<Timer size={18} strokeWidth={1.75} aria-hidden />}
        name={`${metric.label} · ${ValuePresentationNames[presentation]}`}
        description={metric.description}
        isAdded={isAdded(metric, presentation)}
        isFull={isFull}
        onAdd={() =>
          onAdd('value-metric', {
            metricId: metric.metricId,
            presentation,
            period: presentation === 'summary' ? 'all-time' : 'this-week',
          })
        }
      />
    )),
  )
}

interface EntryProps {
  icon: ReactNode
  name: string
  description: string
  isAdded: boolean
  isFull: boolean
  onAdd: () => void
}

/**
 * The button names its panel in the label, because a list of buttons that all say "Add" can't be
 * told apart by ear. An added entry stays in the list with its button disabled.
 */
function Entry({ icon, name, description, isAdded, isFull, onAdd }: EntryProps) {
  return (
    <li className={styles.entry}>
      {icon}
      <div>
        <strong>{name}</strong>
        <p>{description}</p>
      </div>
      <Button
        small
        icon={isAdded ? <Check size={14} aria-hidden /> : <Plus size={14} aria-hidden />}
        aria-label={`${isAdded ? 'Added' : 'Add'} ${name}`}
        disabled={isAdded || isFull}
        onClick={onAdd}
      >
        {isAdded ? 'Added' : 'Add'}
      </Button>
    </li>
  )
}
