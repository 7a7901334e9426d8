/*
 * Lays out the daily page: the tabs in its head, and below them the one view that is chosen. The
 * choice comes from the query, else from the session, and is written back to the session, so that
 * a later visit without a query shows the same view. Through a context the view reaches up into
 * the head, where it sets the title and places its controls.
 */
import { useEffect, useMemo, useState } from 'react'
import { useSearchParams } from 'react-router'
import { FullPage } from '../shell/elements/FullPage.tsx'
import { loadLate } from '../shell/elements/loadLate.tsx'
import { TabPanel, Tabs } from '../shell/elements/Tabs.tsx'
import { TodayDashboard } from './dashboard/TodayDashboard.tsx'
import { DashboardDateProvider } from './session/DashboardDate.tsx'
import { type TodayView, useTodaySession } from './session/TodaySession.tsx'
import { TodayHeadContext } from './TodayHead.tsx'
import styles from './TodayPage.module.css'

/**
 * The ids are also the values of the query and the keys of the views, so a new tab needs an entry
 * in both lists.
 */
const tabs = [
  { id: 'overview', label: 'Overview' },
  { id: 'briefing', label: 'Briefing' },
  { id: 'calendar', label: 'Calendar' },
  { id: 'tasks', label: 'Tasks' },
] as const satisfies { id: TodayView; label: string }[]

/** The day opens with the overview; the other views come when they are first asked for. */
const views = {
  overview: TodayDashboard,
  briefing: loadLate(
    async () => (await import('./briefing/TodayBriefingPage.tsx')).TodayBriefingPage,
    'Opening the briefing…',
  ),
  calendar: loadLate(
    async () => (await import('./calendar/TodayCalendarPage.tsx')).TodayCalendarPage,
    'Opening the calendar…',
  ),
  tasks: loadLate(
    async () => (await import('./tasks/TodayTasksPage.tsx')).TodayTasksPage,
    'Opening the tasks…',
  ),
}

/** The user's daily home. */
export function TodayPage() {
  const { view, chooseView } = useTodayView()
  const [title, setTitle] = useState<string | null>(null)
  // State rather than a ref: the element exists only after the first render, and setting it
  // renders again, so that the view can then place its controls in it.
  const [controls, setControls] = useState<HTMLElement | null>(null)
  // Without the memo each render of the page would give a new context value and render all that
  // read it.
  const head = useMemo(() => ({ controls, setTitle }), [controls])
  const View = views[view]
  return (
    <DashboardDateProvider>
      <FullPage
        title={title ?? 'Today'}
        views={
          <Tabs name="today" label="Today views" tabs={tabs} chosen={view} onChoose={chooseView} />
        }
        controls={<div ref={setControls} className={styles.controls} />}
      >
        <TodayHeadContext value={head}>
          <TabPanel name="today" chosen={view} className={styles.view}>
            {/* An opened document lies over the page, so that no panel changes its place. */}
            <div data-keeps-width>
              <View />
            </div>
          </TabPanel>
        </TodayHeadContext>
      </FullPage>
    </DashboardDateProvider>
  )
}

/** The view that the path names, else the one that the user saw last. */
function useTodayView() {
  const { state, update } = useTodaySession()
  const [query, setQuery] = useSearchParams()
  // A name that no tab has counts as none, so that a mistyped query falls back to the session's
  // view.
  const view = tabs.find(({ id }) => id === query.get('view'))?.id ?? state.view
  useEffect(() => {
    // The same object is returned when the view is already held, so that no new state is made for
    // nothing.
    update((state) => (state.view === view ? state : { ...state, view }))
  }, [update, view])
  const chooseView = (view: TodayView) =>
    setQuery(
      (query) => {
        // Other parameters of the query are kept. As the entry is replaced, going back does not
        // walk through the tabs.
        query.set('view', view)
        return query
      },
      { replace: true },
    )
  return { view, chooseView }
}
