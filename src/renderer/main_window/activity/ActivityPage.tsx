/*
 * Gathers recent activity from four sources and shows each as a section of its own. Run events
 * come from the app store, while imports, health and routines are read through the bridge, each
 * with its own value, failure and refresh. ActivityPage reduces these to plain lists and one
 * common reading and failure state; ActivityView decides from them between loading, failure, empty
 * and filled. A failed reading becomes an empty list plus a notice, so the other sections stay
 * visible.
 */
import { Activity } from 'lucide-react'
import { useMemo } from 'react'
import { useNavigate } from 'react-router'
import type { ImportReceipt } from '../../../shared/records/conversationImports.ts'
import type { HealthActivityEvent } from '../../../shared/records/memoryHealth.ts'
import type { RoutineOccurrence } from '../../../shared/records/routineOccurrence.ts'
import type { RunEvent } from '../../../shared/records/runs.ts'
import type { RuntimeDescriptor } from '../../../shared/records/runtimeStatus.ts'
import { RuntimeStatusNotice } from '../shell/ai/connection/RuntimeStatusNotice.tsx'
import { useRuntimeStatus } from '../shell/ai/connection/useRuntimeStatus.ts'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { EmptyState } from '../shell/elements/EmptyState.tsx'
import { LoadingPanel } from '../shell/elements/LoadingPanel.tsx'
import { Notice } from '../shell/elements/Notice.tsx'
import { PageFrame } from '../shell/elements/PageFrame.tsx'
import { PanelHeading } from '../shell/elements/PanelHeading.tsx'
import { AppRoutes } from '../shell/state/AppRoutes.ts'
import { useAppStore } from '../shell/state/AppStore.ts'
import { useRefreshed } from '../shell/state/useRefreshed.ts'
import styles from './ActivityPage.module.css'
import { HealthActivityRow, ImportRow, RoutineRow } from './ActivityRow.tsx'
import { countRunEvents, needsLook } from './activityFacts.ts'
import { RunEvents } from './RunEvents.tsx'

/** What the application has done lately, whoever asked for it. */
export function ActivityPage() {
  // Filtered in a memo rather than in the selector, so the store hands out the same array until it
  // changes.
  const allEvents = useAppStore((store) => store.runEvents)
  // The filtered array keeps its identity between renders, on which the memo in Summary relies.
  const events = useMemo(() => allEvents.filter(isShown), [allEvents])
  const imports = useRefreshed('activity imports', BridgeClient.conversationImportActivity)
  const health = useRefreshed('activity health', () => BridgeClient.memoryHealthActivity())
  // The limit applies before needsLook filters, so 50 occurrences of which 47 went well leave
  // three rows.
  const routines = useRefreshed('activity routines', () =>
    BridgeClient.routineHistory({ limit: 50 }),
  )
  const runtimeStatus = useRuntimeStatus()
  // Only a reading with neither value nor failure counts as still reading. If imports failed while
  // health is under way, the page has a failure and is reading at once. Of several failures the
  // first in this order is shown.
  const readings = [imports, health, routines]
  // A list that can't be read must not hide the others, nor keep the page waiting.
  const isReading = readings.some(({ value, failure }) => !value && !failure)
  return (
    <ActivityView
      isReading={isReading}
      failure={readings.find(({ failure }) => failure)?.failure ?? null}
      onRetry={() => {
        // Refreshes all three, also those that succeeded, since the notice doesn't tell which one
        // failed.
        for (const { refresh } of readings) refresh()
      }}
      runtimeStatus={runtimeStatus}
      events={events}
      imports={imports.value ?? []}
      routines={(routines.value?.items ?? []).filter(needsLook)}
      health={health.value ?? []}
    />
  )
}

/** Of work in the background only the end is news. */
const isShown = ({ mode, type }: RunEvent) =>
  mode === 'interactive' || type === 'completed' || type === 'failed'

/**
 * The lists are never null: a source that is still being read or has failed arrives as an empty
 * one, and only isReading and failure tell why.
 */
interface Props {
  isReading: boolean
  /** Why something is missing. */
  failure: string | null
  /**
   * Reads every bridge source again, not just the failed one.
   */
  onRetry: () => void
  runtimeStatus: RuntimeDescriptor | null
  events: RunEvent[]
  imports: ImportReceipt[]
  routines: RoutineOccurrence[]
  health: HealthActivityEvent[]
}

/**
 * Draws from its props alone and reads nothing itself. Loading and empty exclude each other, but
 * the failure notice may stand above filled sections or beside the loading panel.
 */
function ActivityView(props: Props) {
  const { isReading, failure, onRetry, runtimeStatus, events, imports, routines, health } = props
  const navigate = useNavigate()
  // The runtime status doesn't count as activity, so a page with nothing but a status is still
  // empty.
  const isEmpty = [events, imports, routines, health].every(({ length }) => length === 0)
  return (
    <PageFrame title="Activity" actions={<RuntimeStatusNotice status={runtimeStatus} />}>
      {isEmpty && isReading && <LoadingPanel>Loading activity…</LoadingPanel>}
      {failure && (
        <Notice
          tone="danger"
          className={styles.failure}
          title="Activity could not be read"
          onRetry={onRetry}
        >
          {failure}
        </Notice>
      )}
      {isEmpty && !isReading && !failure && (
        <EmptyState
          icon={<Activity size={24} strokeWidth={1.5} />}
          title="No activity yet"
          text="Answers, imports and maintenance appear here as they happen."
        />
      )}
      {!isEmpty && <Summary events={events} />}
      {imports.length > 0 && (
        <section className={styles.section}>
          <PanelHeading
            title="Conversation imports"
            action="Import conversations"
            onAction={() => navigate(AppRoutes.conversationImport)}
          />
          <ul>
            {imports.map((receipt) => (
              <ImportRow key={receipt.batchId} receipt={receipt} />
            ))}
          </ul>
        </section>
      )}
      {routines.length > 0 && (
        <section className={styles.section}>
          <PanelHeading
            title="Routine receipts"
            action="Open Work"
            onAction={() => navigate(AppRoutes.work)}
          />
          <ul>
            {routines.map((occurrence) => (
              <RoutineRow key={occurrence.occurrenceId} occurrence={occurrence} />
            ))}
          </ul>
        </section>
      )}
      {health.length > 0 && (
        <section className={styles.section}>
          <PanelHeading
            title="Memory maintenance"
            action="Open Memory Health"
            onAction={() => navigate(AppRoutes.memoryHealth)}
          />
          <ul>
            {health.map((event) => (
              <HealthActivityRow key={event.eventId} event={event} />
            ))}
          </ul>
        </section>
      )}
      {events.length > 0 && (
        <section className={styles.section}>
          <PanelHeading
            title="Runs and actions"
            action="Open conversation"
            onAction={() => navigate(AppRoutes.conversations)}
          />
          <RunEvents events={events} />
        </section>
      )}
    </PageFrame>
  )
}

/**
 * Counts only the run events that the page shows, so a background run adds to the runs once it has
 * completed or failed. All three numbers are 0 when the page has only imports, routines or health
 * to show.
 */
function Summary({ events }: { events: RunEvent[] }) {
  // Counting walks the whole list several times, so it is repeated only when the list changes.
  const { runs, actions, blocked } = useMemo(() => countRunEvents(events), [events])
  return (
    <section aria-label="Activity summary" className={styles.summary}>
      <MetricCard label="Runs observed" value={runs} color="teal" />
      <MetricCard label="Action events" value={actions} color="gold" />
      <MetricCard label="Blocked" value={blocked} color="ember" />
    </section>
  )
}

/**
 * The color is a name passed on as a data attribute, not a CSS value.
 */
function MetricCard({ label, value, color }: { label: string; value: number; color: string }) {
  // For 0 the data-zero attribute is set; for other values undefined makes React leave it out,
  // where false would be written as text and still match an attribute selector.
  return (
    <div className={styles.metric} data-color={color} data-zero={value === 0 || undefined}>
      <strong>{value.toLocaleString()}</strong>
      <span>{label}</span>
    </div>
  )
}
