/*
 * Shows the newest part of the run events as a log and lets the reader extend it backwards in
 * steps.
 */
import { useState } from 'react'
import type { RunEvent } from '../../../shared/records/runs.ts'
import { RunEventRow } from '../conversations/transcript/RunEventRow.tsx'
import { Button } from '../shell/elements/Button.tsx'
import { useAssistantName } from '../shell/state/useAssistantName.ts'
import styles from './ActivityPage.module.css'

/** The window remembers thousands, of which few are ever looked at. */
const step = 100

/** Each thing that happened in a run, the latest first. */
export function RunEvents({ events }: { events: RunEvent[] }) {
  // Counts from the end of the list: of 250 events it shows 100, then 200, then all, and the
  // button goes.
  const [shown, setShown] = useState(step)
  const assistantName = useAssistantName()
  // The events come oldest first. Slicing copies them, so reversing leaves the caller's array
  // alone.
  return (
    <>
      <div role="log" aria-live="polite" className={styles.events}>
        {events
          .slice(-shown)
          .reverse()
          .map((event) => (
            <RunEventRow
              key={`${event.runId} ${event.sequence}`}
              event={event}
              assistantName={assistantName}
            />
          ))}
      </div>
      {events.length > shown && (
        <Button kind="quiet" className={styles.more} onClick={() => setShown(shown + step)}>
          Show earlier
        </Button>
      )}
    </>
  )
}
