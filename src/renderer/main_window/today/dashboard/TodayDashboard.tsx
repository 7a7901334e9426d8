/*
 * Puts together the page around the grid: head, notices, grid or empty state, and the panel
 * library. The editor is the shared state; the toolbar, the grid and the buttons here call it, and
 * editor.use() brings back its mode, failure, news and last removal. Reading the dashboard has its
 * own failure, which fills the page only while there is no dashboard to show. Adding first checks
 * whether the panel's source is switched on, and may lead to the settings instead.
 */
import { SlidersHorizontal } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import type {
  DashboardPanelType,
  ValueMetricPanelConfig,
} from '../../../../shared/records/dashboard.ts'
import { addDashboardPanel } from '../../../../shared/records/dashboardLayout.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { HeadButton } from '../../shell/elements/HeadButton.tsx'
import { LoadingPanel } from '../../shell/elements/LoadingPanel.tsx'
import { loadLate } from '../../shell/elements/loadLate.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import { SetupHandoffCheck } from '../../shell/setup/preparation/SetupHandoffCheck.tsx'
import { TodaySetupStatus } from '../../shell/setup/TodaySetupStatus.tsx'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { useDashboardDate } from '../session/DashboardDate.tsx'
import { useScrollRestore } from '../session/useScrollRestore.ts'
import { TodayHead } from '../TodayHead.tsx'
import { CustomizationToolbar } from './CustomizationToolbar.tsx'
import { DashboardDateNavigator } from './DashboardDateNavigator.tsx'
import type { DashboardEditor } from './DashboardEditor.ts'
import { DashboardGrid } from './DashboardGrid.tsx'
import { PanelCatalog } from './PanelCatalog.ts'
import styles from './TodayDashboard.module.css'
import { useDashboardEditor } from './useDashboardEditor.ts'

/**
 * Imported on demand, so the dialog's module needn't be loaded before someone opens the library.
 */
const PanelLibraryDialog = loadLate(
  async () => (await import('./PanelLibraryDialog.tsx')).PanelLibraryDialog,
)

/** The overview: the panels of the workspace's dashboard, arranged as the user likes. */
export function TodayDashboard() {
  // Two failures are kept apart: this one is of reading and is retried by refresh, the editor's
  // own is shown above the panels and retried by the editor.
  const { editor, dashboard, failure: readFailure, refresh } = useDashboardEditor()
  const { isCustomizing, failure, news, removed } = editor.use()
  const { context, selectedDate } = useDashboardDate()
  const [isAdding, setAdding] = useState(false)
  const addPanel = useAddPanel(editor)
  useHandoffToday()
  // While the context is unknown and no date is selected, both sides are null and the page counts
  // as today.
  const isToday = selectedDate === (context?.localDate ?? null)
  // Today has one fixed key whatever its date, while other days are kept by date. The second
  // argument holds it back until there is a dashboard, as the loading page has none of the content
  // to scroll.
  useScrollRestore(`overview:${isToday ? 'today' : selectedDate}`, dashboard !== null)

  // Must stay below the hooks above, which React needs to run in the same order in each render.
  if (!dashboard) {
    if (!readFailure) return <LoadingPanel>Loading dashboard…</LoadingPanel>
    return (
      <div className={styles.page}>
        <Notice tone="danger" action={<Button onClick={refresh}>Retry</Button>}>
          {readFailure}
        </Notice>
      </div>
    )
  }
  // The date navigator is offered only if at least one panel's definition names context
  // dimensions; otherwise choosing a date would have no panel to act on.
  const followsDate = dashboard.panels.some(
    ({ panelType }) => PanelCatalog[panelType].contextDimensions,
  )
  // The live region for the news is always in the page, even when empty, because screen readers
  // may miss text that arrives together with its region. The library lies outside the choice
  // between grid and empty state, so it stays open when the first panel is added.
  return (
    <div className={styles.page}>
      <TodayHead
        title={isToday || !selectedDate ? null : formatTime(selectedDate, 'longWeekdayDate')}
      >
        {isCustomizing ? (
          <CustomizationToolbar editor={editor} onAddPanel={() => setAdding(true)} />
        ) : (
          <>
            {followsDate && <DashboardDateNavigator />}
            <HeadButton
              label="Customize"
              icon={<SlidersHorizontal size={16} aria-hidden />}
              onClick={() => editor.customize()}
            />
          </>
        )}
      </TodayHead>
      {failure && (
        <Notice tone="danger" action={<Button onClick={() => editor.retry()}>Retry</Button>}>
          {failure}
        </Notice>
      )}
      {!isCustomizing && <TodaySetupStatus />}
      <SetupHandoffCheck
        hasTasksPanel={dashboard.panels.some(({ panelType }) => panelType === 'tasks')}
      />
      {dashboard.panels.length > 0 ? (
        <DashboardGrid dashboard={dashboard} editor={editor} />
      ) : (
        <div className={styles.empty}>
          <Button kind="primary" onClick={() => setAdding(true)}>
            Add panel
          </Button>
          <Button onClick={() => editor.reset()}>Reset layout</Button>
        </div>
      )}
      {removed && (
        <Notice
          className={styles.removed}
          action={
            <Button small onClick={() => editor.undo()}>
              Undo
            </Button>
          }
          onClose={() => editor.dismissRemoved()}
        >
          {removed} removed
        </Notice>
      )}
      <p className="visuallyHidden" aria-live="polite">
        {news}
      </p>
      {isAdding && (
        <PanelLibraryDialog
          dashboard={dashboard}
          onAdd={addPanel}
          onClose={() => setAdding(false)}
        />
      )}
    </div>
  )
}

/** The set-up hands over today: each time that it does, today is what the user sees. */
function useHandoffToday() {
  const { context, returnToToday } = useDashboardDate()
  const [query] = useSearchParams()
  const token = query.get('setupHandoff')
  const isDateKnown = context !== null
  // An effect event calls the latest returnToToday without being a dependency. As a dependency, a
  // new function identity would run the effect again and take the user back from a date chosen
  // since.
  const showToday = useEffectEvent(returnToToday)
  // Waits until the context is there, then runs once for the token; a different token in the
  // address runs it again.
  useEffect(() => {
    if (token && isDateKnown) showToday()
  }, [token, isDateKnown])
}

/** Adds a panel, or leads to the settings when what it shows is switched off. */
function useAddPanel(editor: DashboardEditor) {
  const navigate = useNavigate()
  return async (panelType: DashboardPanelType, configuration?: ValueMetricPanelConfig) => {
    // Asked at each click, not beforehand, so a switch turned on in the meantime counts.
    const section = await missingSetting(panelType)
    if (section) {
      navigate(`${AppRoutes.settings}?section=${section}`)
      return
    }
    // The change is a function of the dashboard that the editor passes in, not of one captured
    // before the wait above.
    editor.change(
      (dashboard) => addDashboardPanel(dashboard, panelType, configuration),
      `${PanelCatalog[panelType].name} added.`,
    )
  }
}

/** The section of the settings that has the panel's switch, while that is off or can't be read. */
async function missingSetting(panelType: DashboardPanelType) {
  // A failed call becomes null, so enabled is undefined and the section is returned: the user is
  // led to the settings just as when the switch is off.
  if (panelType === 'linkedin-messages') {
    const state = await BridgeClient.linkedin().catch(() => null)
    return state?.settings.enabled ? null : 'linkedin'
  }
  // Has a switch and a section of its own, apart from the one for messages.
  if (panelType === 'linkedin-content-pulse') {
    const state = await BridgeClient.contentPulse().catch(() => null)
    return state?.settings.enabled ? null : 'linkedin-content-pulse'
  }
  // The other types are added without asking for a setting.
  return null
}
