/*
 * Draws the Work page: a notice if routine storage is held up, otherwise four views under tabs.
 * WorkViews holds what the views share, namely the overview, the last progress event, the actions,
 * the maintenance batch and the place that the user is at. It hands these down to the chosen view,
 * and the views answer through callbacks that move the place or refresh the overview. The library
 * is imported directly, the other views and the detail dialog through dynamic imports.
 */
import { ListChecks } from 'lucide-react'
import { use, useLayoutEffect } from 'react'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { Button } from '../shell/elements/Button.tsx'
import { EmptyState } from '../shell/elements/EmptyState.tsx'
import { FullPage } from '../shell/elements/FullPage.tsx'
import { LoadingPanel } from '../shell/elements/LoadingPanel.tsx'
import { loadLate } from '../shell/elements/loadLate.tsx'
import { Notice } from '../shell/elements/Notice.tsx'
import { PageAreaContext } from '../shell/elements/PageAreaContext.ts'
import { TabPanel, Tabs } from '../shell/elements/Tabs.tsx'
import { RoutineStorageNotice } from '../shell/routines/RoutineStorageNotice.tsx'
import { routinesPausedText } from '../shell/settings/routinesPausedText.ts'
import { useAction } from '../shell/state/useAction.ts'
import { useRoutineOverview } from '../shell/state/useRoutineOverview.ts'
import { useRoutineStorage } from '../shell/state/useRoutineStorage.ts'
import { announceWorkAttention, countWorkAttention } from '../shell/state/workAttention.ts'
import { useMaintenanceBatch } from './decisions/useMaintenanceBatch.ts'
import { libraryEntries } from './library/libraryEntries.ts'
import { RoutineLibrary } from './library/RoutineLibrary.tsx'
import { findRunning, useLatestProgress } from './useLatestProgress.ts'
import { useRoutineActions } from './useRoutineActions.ts'
import { useWorkPlace, type WorkTab } from './useWorkPlace.ts'
import styles from './WorkPage.module.css'
import { WorkStatus } from './WorkStatus.tsx'

/**
 * Each module is imported inside a function, so it isn't part of this page's static imports;
 * importing one of them at the top as well would undo that. The dialog is the only one that passes
 * no loading text.
 */
const RoutineDetailDialog = loadLate(
  async () => (await import('./library/RoutineDetailDialog.tsx')).RoutineDetailDialog,
)
const RoutineQueue = loadLate(
  async () => (await import('./queue/RoutineQueue.tsx')).RoutineQueue,
  'Loading queue…',
)
const NeedsAttention = loadLate(
  async () => (await import('./NeedsAttention.tsx')).NeedsAttention,
  'Loading decisions…',
)
const RoutineHistoryPanel = loadLate(
  async () => (await import('./history/RoutineHistoryPanel.tsx')).RoutineHistoryPanel,
  'Loading history…',
)

/** What Tavrin does by itself: when, what became of it, and what it leaves to the user. */
export function WorkPage() {
  const storage = useRoutineStorage()
  const recheck = useAction()
  const { value: status } = storage
  // Only a known status that isn't ready and also gives a reason holds the page back. While the
  // status is still unknown, the views are drawn.
  if (status && status.state !== 'ready' && status.reason) {
    // The new status goes to `storage.take`, so that a ready one can open the views without a
    // separate reading. A failed check shows below the notice.
    const check = () =>
      recheck.run('check', async () => storage.take(await BridgeClient.recheckRoutineStorage()))
    return (
      <FullPage title="Work">
        <div className={styles.content}>
          <RoutineStorageNotice
            status={status}
            checking={recheck.running !== null}
            onCheck={check}
          />
          {recheck.failure && <Notice tone="danger">{recheck.failure}</Notice>}
        </div>
      </FullPage>
    )
  }
  // The views are a component of their own because their hooks can't be called after the early
  // return above: React needs the same hooks in the same order on each render.
  return <WorkViews />
}

function WorkViews() {
  const place = useWorkPlace()
  const overview = useRoutineOverview({ stateIntervalMs: 1000 })
  const { value: known, failure, refresh } = overview
  // Held here once because the library, the status in the head, the queue and the history all draw
  // on the same last event.
  const [last, forgetLast] = useLatestProgress()
  const actions = useRoutineActions(overview, place.keepRun)
  // Held here and not in NeedsAttention, which is unmounted when another tab is chosen; the batch
  // has to outlive that.
  const batch = useMaintenanceBatch(announceWorkAttention)
  const { tab, chooseTab, openRun, openRoutine } = place
  // One notice serves both sources, and a failed action hides a failed reading until it is
  // forgotten.
  const problem = actions.failure ?? failure

  // The count drops to 0 while the overview can't be read, even if an older one is known, so that
  // no outdated number calls for attention. `satisfies` checks each id against WorkTab.
  const tabs = [
    { id: 'routines', label: 'Routines' },
    { id: 'queue', label: 'Queue' },
    {
      id: 'attention',
      label: 'Needs attention',
      count: known && !failure ? countWorkAttention(known) : 0,
    },
    { id: 'history', label: 'History' },
  ] satisfies { id: WorkTab; label: string; count?: number }[]

  // Combines the overview with the last progress event. Without an overview there are no entries,
  // so no detail dialog opens either, even if the place already names a routine.
  const entries = known ? libraryEntries(known, last) : []
  // Built once and placed by what is known: in the footer beside views that still have an
  // overview, or above the panel when there is none. The two conditions below exclude each other,
  // so it can't appear twice.
  const problemNotice = problem && (
    <Notice
      tone="danger"
      className={known ? styles.problem : styles.notice}
      action={
        <Button
          small
          onClick={() => {
            // Both calls are needed. A refresh alone would leave the action's failure standing, as
            // it comes first in `problem`; forgetting alone would leave a failed reading as it is.
            actions.forgetFailure()
            refresh()
          }}
        >
          Refresh
        </Button>
      }
    >
      {problem}
    </Notice>
  )
  // Looked up on each render, so the dialog gets the current definition and preference. An id that
  // matches no entry opens nothing.
  const opened = entries.find(({ definition }) => definition.id === place.routineId)
  // TopOfView has the tab as its key, so a change of tab mounts it anew and its effect runs again.
  // On the queue tab the status gets no progress, because the queue is given the last event
  // itself.
  return (
    <FullPage
      title="Work"
      views={<Tabs name="work" label="Work views" tabs={tabs} chosen={tab} onChoose={chooseTab} />}
      controls={
        <WorkStatus overview={known} progress={tab === 'queue' ? null : findRunning(last, known)} />
      }
      footer={known && problemNotice}
    >
      <TopOfView key={tab} />
      {!known && problemNotice}
      <TabPanel name="work" chosen={tab} className={styles.panel}>
        {known && <PausedNotice {...known} />}
        {tab === 'routines' &&
          (known ? (
            <RoutineLibrary
              entries={entries}
              actions={actions}
              onOpen={openRoutine}
              onOpenRun={openRun}
              onReview={() => chooseTab('attention')}
            />
          ) : failure ? (
            <EmptyState
              icon={<ListChecks size={24} strokeWidth={1.5} />}
              title="Routine status is unavailable."
            />
          ) : (
            <LoadingPanel>Loading local routines…</LoadingPanel>
          ))}
        {tab === 'queue' && (
          <RoutineQueue
            isPaused={known?.globallyPaused ?? false}
            progress={last}
            onOpenRun={openRun}
          />
        )}
        {tab === 'attention' && (
          <NeedsAttention
            overview={known}
            batch={batch}
            onChanged={refresh}
            onOpenRun={openRun}
            onOpenQueue={() => chooseTab('queue')}
          />
        )}
        {tab === 'history' && (
          <RoutineHistoryPanel
            routineId={place.historyOf}
            runId={place.runId}
            issues={known?.issues}
            progress={last}
            actions={actions}
            onChooseRun={place.chooseRun}
            onForgetRun={place.forgetRun}
            onShowAll={place.showAllHistory}
            onCleared={() => {
              // Nobody tells of a waiting run any more that was taken out: its routine would wait for ever.
              forgetLast()
              // The entries are built from the overview as well as the last event, so both have to
              // be renewed; dropping only the event would leave the old overview in them.
              refresh()
            }}
          />
        )}
      </TabPanel>
      {opened && (
        <RoutineDetailDialog
          key={opened.definition.id}
          definition={opened.definition}
          preference={opened.preference}
          onSaved={actions.showPreference}
          onOpenRun={openRun}
          onClose={() => openRoutine(null)}
        />
      )}
    </FullPage>
  )
}

/** Each view begins at its top. */
function TopOfView() {
  const area = use(PageAreaContext)
  // A layout effect runs before the browser paints, so the new view doesn't flash at the old
  // scroll position. `area` doesn't change with the tab; it is the key on this component that
  // repeats the effect. `void` makes the effect return undefined, since React takes a returned
  // function for a cleanup.
  useLayoutEffect(() => void area?.scrollTo(0, 0), [area])
  return null
}

interface Pauses {
  globallyPaused: boolean
  maintenancePaused: boolean
}

/**
 * With both pauses set only the global one is told, as its text is chosen first.
 */
function PausedNotice({ globallyPaused, maintenancePaused }: Pauses) {
  if (!globallyPaused && !maintenancePaused) return null
  return (
    <section aria-label="Routine status">
      <Notice tone="warning" title="Paused" className={styles.notice}>
        {globallyPaused ? routinesPausedText : 'Standing authority prevents scheduled maintenance.'}
      </Notice>
    </section>
  )
}
