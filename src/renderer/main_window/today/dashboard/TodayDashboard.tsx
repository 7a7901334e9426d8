import { useCallback, useMemo, useState } from 'react'
import { useNavigate } from 'react-router'
import type { Dashboard } from '../../../../shared/records/dashboard.ts'
import { sortLayoutItems } from '../../../../shared/records/dashboardLayout.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { LoadingPanel } from '../../shell/elements/LoadingPanel.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { useAppStore } from '../../shell/state/AppStore.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { TodayHead } from '../TodayHead.tsx'
import { DashboardPanelFrame } from './DashboardPanelFrame.tsx'
import { PanelCatalog } from './PanelCatalog.ts'
import styles from './TodayDashboard.module.css'

/** The overview: the panels of the workspace's dashboard. */
export function TodayDashboard() {
  const { value: dashboard, failure, refresh } = useRefreshed('dashboard', BridgeClient.dashboard)
  if (!dashboard) {
    if (!failure) return <LoadingPanel>Loading dashboard…</LoadingPanel>
    return (
      <Notice
        tone="danger"
        className={styles.failure}
        action={<Button onClick={refresh}>Retry</Button>}
      >
        {failure}
      </Notice>
    )
  }
  return (
    <>
      <TodayHead />
      <PanelGrid dashboard={dashboard} />
    </>
  )
}

function PanelGrid({ dashboard }: { dashboard: Dashboard }) {
  const documents = useAppStore((store) => store.documents)
  const navigate = useNavigate()
  const context = useMemo(
    () => ({ documents, onSelectDocument: useAppStore.getState().select, navigate }),
    [documents, navigate],
  )
  const [, setEmpty] = useState<ReadonlySet<string>>(new Set())
  const reportEmpty = useCallback((instanceId: string, isEmpty: boolean) => {
    setEmpty((known) => {
      if (known.has(instanceId) === isEmpty) return known
      const next = new Set(known)
      if (isEmpty) next.add(instanceId)
      else next.delete(instanceId)
      return next
    })
  }, [])
  const panels = new Map(dashboard.panels.map((panel) => [panel.instanceId, panel]))
  return (
    <div className={styles.grid}>
      {sortLayoutItems(dashboard.layouts.wide).map(({ instanceId, x, y, w, h }) => {
        const panel = panels.get(instanceId)!
        const definition = PanelCatalog[panel.panelType]
        return (
          <div
            key={instanceId}
            style={{
              gridColumn: `${x + 1} / span ${w}`,
              gridRow: `${y * 2 + 1} / span ${h * 2}`,
            }}
          >
            <DashboardPanelFrame
              panel={panel}
              definition={definition}
              onFollowLink={navigate}
              onEmpty={reportEmpty}
            >
              {definition.render(context, panel)}
            </DashboardPanelFrame>
          </div>
        )
      })}
    </div>
  )
}
