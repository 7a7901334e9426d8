/*
 * Puts the Memory Health page together: headline, summary, failures, recent repairs, and a
 * workbench with lanes, list and details. The view held here is the shared state: it drives the
 * findings query and the selection, and the children change it through changeView. The report's
 * runId is handed to the hooks for findings, selection and exceptions and to the recent repairs,
 * which ties them to the same check. After a repair, an undo or a changed exception, the page
 * refreshes the report and reloads the findings, and where the open finding may have changed, the
 * selection too.
 */
import { useDeferredValue, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { Button } from '../shell/elements/Button.tsx'
import { Disclosure } from '../shell/elements/Disclosure.tsx'
import { EmptyState } from '../shell/elements/EmptyState.tsx'
import { Notice } from '../shell/elements/Notice.tsx'
import { PageFrame } from '../shell/elements/PageFrame.tsx'
import { TabPanel, Tabs } from '../shell/elements/Tabs.tsx'
import { countLabel } from '../shell/helpers/countLabel.ts'
import { AppRoutes } from '../shell/state/AppRoutes.ts'
import { useRefreshed } from '../shell/state/useRefreshed.ts'
import { useTimeFormat } from '../shell/state/useTimeFormat.ts'
import { AssertionIntegrity } from './AssertionIntegrity.tsx'
import { FindingDetail } from './FindingDetail.tsx'
import { FindingList, HealthTriage } from './FindingList.tsx'
import { HealthActions } from './HealthActions.tsx'
import { type HealthLane, type HealthView, initialView } from './healthLanes.ts'
import styles from './MemoryHealthPage.module.css'
import { RecentRepairs } from './RecentRepairs.tsx'
import { useFindings } from './useFindings.ts'
import { undoneText, useHealthRepairRunner } from './useHealthRepairRunner.ts'
import { type MemoryHealth, useMemoryHealth } from './useMemoryHealth.ts'
import { useSelectedFinding } from './useSelectedFinding.ts'

/** What is wrong or doubtful in memory, and what was done about it. */
export function MemoryHealthPage() {
  const [parameters] = useSearchParams()
  const health = useMemoryHealth()
  // The address parameters set only the first view; later changes to them do not move it.
  const [view, setView] = useState(() => initialView(parameters))
  const runId = health.report?.runId
  // The query gets the deferred view while the controls show the current one, so typing in the
  // search field stays quick and the list may lag a little behind.
  const findings = useFindings(useDeferredValue(view), runId)
  const selection = useSelectedFinding(view, runId)
  const dismissed = useExceptionCount(runId)
  // The promise settles when the findings have been reloaded; the report's refresh is started but
  // not waited for.
  const refresh = async () => {
    health.refreshReport()
    await findings.reload()
  }
  // The open finding is reloaded along with the lists, since a repair may have changed or settled
  // it.
  const runner = useHealthRepairRunner(health.tell, async () => {
    await Promise.all([refresh(), selection.reload()])
  })

  // Just one failure is displayed at a time, with the one from health first. Both are cleared
  // together, or closing the notice would bring up the other.
  const forgetFailures = () => {
    health.forgetFailure()
    findings.forgetFailure()
  }

  // The counts of the loaded page take precedence, and those of the report fill in until it is
  // there. They stay undefined while neither is, which the tabs and actions have to bear.
  const counts = findings.page?.counts ?? health.report?.counts
  const changeView = (changed: HealthView) => {
    setView(changed)
    // A changed search text keeps the selection, so the details stay open while the user types
    // from "a" to "ab". Any other change, of lane, priority or status, leaves the text equal and
    // clears it.
    if (changed.text === view.text) selection.select(null)
  }
  // With only what is new, the list would be empty after the next check, and each repair ends with one.
  const chooseLane = (lane: HealthLane) => changeView({ ...view, lane, delta: 'all' })
  // The coverage tab appears when its count is above 0, and also while it is the chosen lane;
  // otherwise the tab could vanish under the user when the count drops to 0. Its id needs 'as
  // const' to stay a literal within the spread array.
  const lanes = [
    { id: 'certain', label: 'Issues', count: counts?.certain },
    { id: 'candidate', label: 'Review', count: counts?.candidate },
    ...(counts?.coverage || view.lane === 'coverage'
      ? [{ id: 'coverage' as const, label: 'Coverage', count: counts?.coverage }]
      : []),
    { id: 'suppressed', label: 'Dismissed', count: dismissed },
  ] satisfies { id: HealthLane; label: string; count?: number }[]
  // Only issues and review items count as findings here. Coverage and dismissed ones do not, so a
  // memory with just those gets the folded layout.
  const hasFindings = (counts?.certain ?? 0) + (counts?.candidate ?? 0) > 0
  // With no findings the workbench still opens for the coverage and suppressed lanes, as these can
  // have content of their own. With 0 issues, 0 review items and the lane 'certain', only the
  // folded tabs and "Nothing here needs you." remain.
  const isWorkbenchShown = hasFindings || ['coverage', 'suppressed'].includes(view.lane)
  const tabs = (
    <Tabs
      name="health-lane"
      label="Memory Health views"
      tabs={lanes}
      chosen={view.lane}
      onChoose={chooseLane}
    />
  )
  const { finding } = selection
  return (
    <PageFrame
      className={styles.page}
      title={headline(health, findings.page)}
      actions={<HealthActions health={health} counts={counts} />}
    >
      <Summary health={health} />
      {(health.failure || findings.failure) && (
        <Notice
          tone="danger"
          title="Memory Health is degraded"
          action={
            <Button
              small
              disabled={health.running !== null}
              onClick={() => {
                // The old failures go first, so that the notice does not linger while the new scan
                // runs.
                forgetFailures()
                health.scan()
              }}
            >
              Check again
            </Button>
          }
          onClose={forgetFailures}
        >
          {health.failure ?? findings.failure}
        </Notice>
      )}
      <RecentRepairs
        revision={runId ?? ''}
        onUndone={async (isWhole) => {
          // The text about the undo is told only when it was whole; for a partial one null is
          // passed in its place. The refresh follows in both cases, since something may have
          // changed.
          health.tell(isWhole ? undoneText : null)
          await refresh()
        }}
      />
      {hasFindings ? (
        tabs
      ) : (
        <Disclosure title="History and exceptions" open={isWorkbenchShown}>
          {tabs}
          {!isWorkbenchShown && <p className={styles.nothing}>Nothing here needs you.</p>}
        </Disclosure>
      )}
      {isWorkbenchShown && (
        <TabPanel name="health-lane" chosen={view.lane} className={styles.workbench}>
          {view.lane === 'certain' && (
            <HealthTriage view={view} triage={findings.page?.triage} onChangeView={changeView} />
          )}
          <FindingList
            view={view}
            findings={findings}
            total={view.lane === 'suppressed' ? 0 : (counts?.[view.lane] ?? 0)}
            selected={finding?.fingerprint ?? null}
            onChangeView={changeView}
            onSelect={selection.select}
          />
          <aside
            aria-label="Finding details"
            className={styles.detail}
            data-open={finding !== null || undefined}
          >
            {finding ? (
              <FindingDetail
                key={finding.fingerprint}
                finding={finding}
                runner={runner}
                isReviewing={health.running === finding.fingerprint}
                canReview={health.running === null && health.cleanup === null}
                opinion={health.opinionOf(finding.fingerprint)}
                onReview={() => health.reviewOne(finding.fingerprint)}
                onExceptionsChanged={async () => {
                  // The finding is still the one from before the change, as the reload comes
                  // afterwards. A state of 'suppressed' therefore means that the exception has
                  // just been removed, and any other state that one was created.
                  health.tell(
                    finding.state === 'suppressed'
                      ? 'This finding is shown again.'
                      : 'You will not hear of this again. It is kept under Dismissed.',
                  )
                  // The selection is reloaded too, so that the details switch between the dismiss
                  // form and the restore button.
                  await Promise.all([refresh(), selection.reload()])
                }}
                onClose={() => selection.select(null)}
              />
            ) : (
              <EmptyState
                title="Select evidence"
                text="Choose a finding to see what it rests on."
              />
            )}
          </aside>
        </TabPanel>
      )}
      {!hasFindings && counts && counts.coverage > 0 && view.lane !== 'coverage' && (
        <Disclosure title="Coverage limitations" note={counts.coverage.toLocaleString()}>
          <div className={styles.coverage}>
            <p>Checks without sufficient evidence</p>
            <Button small onClick={() => chooseLane('coverage')}>
              View coverage
            </Button>
          </div>
        </Disclosure>
      )}
      <AssertionIntegrity />
    </PageFrame>
  )
}

/**
 * Shows when the last check was completed, what the app may do by itself, and one line of news.
 * That line takes the first text there is: the state of a review, then the progress, then the last
 * message. A failed review gets its own warning only when health has no general failure, which the
 * page already displays.
 */
function Summary({ health }: { health: MemoryHealth }) {
  const format = useTimeFormat()
  const navigate = useNavigate()
  // Maintenance may be missing, and then its sentence is left out. When it is paused, that text
  // replaces the one for the mode, whichever mode is set.
  const { report, message, refusal, progress, maintenance } = health
  const checkedAt = report?.completedAt
  const openSettings = () => navigate(`${AppRoutes.settings}?section=authority`)
  return (
    <div className={styles.summary}>
      <div className={styles.line}>
        <p>{checkedAt ? `Last checked ${format(checkedAt, 'dateTime')}` : 'No completed scan'}</p>
        {maintenance && (
          <p>
            {maintenance.paused ? careTexts.paused : careTexts[maintenance.mode]}{' '}
            <button type="button" className={styles.link} onClick={openSettings}>
              Change this
            </button>
          </p>
        )}
      </div>
      <p role="status" className={styles.news}>
        {reviewText(health) ?? progress?.message ?? message}
      </p>
      {refusal && (
        <Notice
          action={
            <Button small onClick={openSettings}>
              Open Settings
            </Button>
          }
        >
          {refusal}
        </Notice>
      )}
      {health.reviewFailure && !health.failure && (
        <Notice tone="warning" onClose={health.forgetFailure}>
          {health.reviewFailure}
        </Notice>
      )}
    </div>
  )
}

/** What happens to the memory while nobody looks. */
const careTexts = {
  paused: 'Tavrin checks and repairs nothing by itself.',
  observe: 'Tavrin repairs nothing without you.',
  maintain: 'While you are away, Tavrin makes safe repairs.',
  autonomous: 'While you are away, Tavrin makes repairs, also with the AI.',
}

/**
 * Picks the title by the first case that holds, so the order is the ranking. Without a report
 * nothing can be said about the memory itself, so that comes first. Priority issues outrank the
 * cleanup: with 2 of them the title keeps counting them even while a cleanup runs.
 */
function headline(health: MemoryHealth, page: ReturnType<typeof useFindings>['page']) {
  const { priority = 0 } = page?.triage ?? {}
  const { awaitingAI = 0, coverage = 0 } = page?.review ?? {}
  const { certain, candidate } = page?.counts ?? { certain: 0, candidate: 0 }
  if (!health.report) return health.failure ? 'Memory not checked yet' : 'Checking your memory'
  if (priority) return countLabel(priority, 'priority issue')
  if (health.cleanup === 'running') return 'Cleaning memory'
  if (health.cleanup === 'queued') return 'Memory cleanup queued'
  if (awaitingAI) return 'Memory cleanup pending'
  // Any remaining issue, review item or coverage entry is enough for the more reserved title: 0
  // issues, 0 review items and 1 coverage entry give "Memory checked".
  return certain + candidate + coverage ? 'Memory checked' : 'Memory looks current'
}

function reviewText({ running, cleanup, resolved, waitsFor }: MemoryHealth) {
  if (running === 'all') return 'Reviewing up to 12 items…'
  // The numbers appear once the cleanup has reported some; until then the general sentence below
  // stands in. With 9 adjudicated, 4 repaired and 2 judged harmless the line reads "9 reviewed · 6
  // improved".
  if (cleanup === 'running' && resolved) {
    const improved = resolved.repaired + resolved.judgedHarmless
    return `${resolved.adjudicated.toLocaleString()} reviewed · ${improved.toLocaleString()} improved`
  }
  if (cleanup === 'running') return 'Reviewing current memory evidence…'
  // When no review is running, this is what the review waits for. If it is null or undefined, the
  // summary goes on to the progress or the last message.
  return waitsFor
}

/** How many findings the user has dismissed. */
function useExceptionCount(runId: string | undefined) {
  // Each change of them ends with a check.
  const { value } = useRefreshed('memory health exceptions', BridgeClient.memoryHealthExceptions, {
    revision: runId,
  })
  // This counts stored exceptions, and is 0 until they have been loaded.
  return value?.length ?? 0
}
