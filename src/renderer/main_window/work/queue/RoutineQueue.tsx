/*
 * Reads the routine queue and shows it in two groups, what runs and what waits. The Refresh
 * button, a new phase of the run last heard of and an answered cancellation each lead to another
 * reading. The rows of a reading go through useSteadyRows before they are drawn, so the drawn list
 * can differ from the latest one while the user's hold lasts. Comparing the two tells which rows
 * have ended.
 */
import { useEffect, useRef } from 'react'
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type { RoutineProgressEvent } from '../../../../shared/records/routineOverview.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { useListHold } from '../../shell/elements/useListHold.ts'
import { useSteadyRows } from '../../shell/elements/useSteadyRows.ts'
import { useAction } from '../../shell/state/useAction.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { type QueuedRun, QueueRow } from './QueueRow.tsx'
import styles from './RoutineQueue.module.css'

interface Props {
  /** All routines wait until the user lets them go on. */
  isPaused: boolean
  /** The run that was last heard of. */
  progress: RoutineProgressEvent | null
  onOpenRun: (occurrenceId: string) => void
}

/** What runs and what waits, in the order in which it will be done. */
export function RoutineQueue({ isPaused, progress, onOpenRun }: Props) {
  const queue = useRefreshed('routine queue', BridgeClient.routineQueue)
  const { value: view, failure, refresh } = queue
  const reading = useAction()
  // Reads the queue itself instead of only calling refresh, so that the button stays busy exactly
  // as long as this request. The catch keeps a failure out of this action and leaves it to the
  // regular reading, whose notice is the only one shown.
  const read = () =>
    reading.run('read', async () => {
      try {
        queue.take(await BridgeClient.routineQueue())
      } catch {
        // Whatever is wrong shows for as long as the regular reading fails, too.
        refresh()
      }
    })
  useNewPhase(progress, refresh)

  // Empty until there is a first view. The null reason is what marks a row as running for
  // QueueRow.
  const running = (view?.running ?? []).map((run): QueuedRun => ({ run, reason: null }))
  const queued = (view?.queued ?? []).map(
    ({ occurrence: run, waitingReason: reason }): QueuedRun => ({ run, reason }),
  )
  // The rows of the latest reading by occurrence id. A drawn row that is missing here has ended.
  // One that has moved from waiting to running is still found, as both lists go in.
  const present = new Map([...running, ...queued].map((row) => [idOf(row), row]))
  // The next run takes the place of one that ends: "Stop" would then hit it.
  const hold = useListHold()
  // Only the rows come from here. The counts in the headings are taken from the latest reading, so
  // they can differ from the number of rows drawn during a hold.
  const groups = useSteadyRows(
    [
      { name: 'Running', items: running },
      { name: 'Queued', items: queued },
    ],
    idOf,
    hold.isHeld,
  )
  const isBusy = reading.running !== null
  return (
    <section aria-label="Running and queued routines" className={styles.queue}>
      <header className={styles.head}>
        <h2>Running & queued</h2>
        <Button kind="quiet" small disabled={isBusy} onClick={read}>
          {isBusy ? 'Refreshing…' : 'Refresh'}
        </Button>
      </header>
      {failure && (
        <Notice tone="danger">
          {view
            ? 'Queue could not be refreshed. Showing the last known status.'
            : 'Queue is unavailable. Try refreshing.'}
        </Notice>
      )}
      {!view && !failure && <p role="status">Loading queue…</p>}
      {view && (
        <div {...hold.area} className={styles.groups}>
          {groups.map(({ name, items }) => (
            <section key={name} aria-label={`${name} routines`}>
              <h3>
                {name} <span>{(name === 'Running' ? running : queued).length}</span>
              </h3>
              {items.length === 0 && (
                <p className={styles.quiet}>
                  {name === 'Running' ? 'Nothing running.' : 'Queue empty.'}
                </p>
              )}
              <ol>
                {items.map((row, index) => (
                  <QueueRow
                    key={idOf(row)}
                    {...row}
                    place={name === 'Queued' ? index + 1 : null}
                    hasEnded={!present.has(idOf(row))}
                    isPaused={isPaused}
                    isBehind={running.length > 0}
                    progress={progress?.occurrenceId === idOf(row) ? progress : null}
                    onOpenRun={onOpenRun}
                    onCancelled={refresh}
                  />
                ))}
              </ol>
            </section>
          ))}
        </div>
      )}
    </section>
  )
}

/**
 * Identifies a row in the map, in useSteadyRows and as the React key. A stable key lets a row keep
 * its state, such as a cancellation under way, from one reading to the next within its group.
 */
const idOf = ({ run }: { run: RoutineOccurrence }) => run.occurrenceId

/** A run that goes on with the next part of its work may have changed its place. */
function useNewPhase(progress: RoutineProgressEvent | null, refresh: () => void) {
  // One string of id and phase, so that the effect compares by value. An event that brings only a
  // new message gives the same string and causes no reading, while another run in the same phase
  // does.
  const phase = progress && `${progress.occurrenceId} ${progress.phase}`
  // Begins with the present phase, so that mounting the queue doesn't ask for a second reading.
  const known = useRef(phase)
  useEffect(() => {
    // The effect also runs when only refresh is a new function. Without this comparison, that
    // alone would start a reading.
    if (phase !== known.current) refresh()
    known.current = phase
  }, [phase, refresh])
}
