/*
 * Shows what a run has saved in pages, split into streams, with an undo button on each entry that
 * carries a token. One Place value holds the stream, routine and page position; it goes into the
 * name of the read, so a change of place leads to another read. Every move goes through show,
 * which returns to the first page unless it is given cursors. An undo does the same and then
 * refreshes, because the pages may have shifted.
 */
import { ChevronLeft, ChevronRight, RotateCw, Undo2 } from 'lucide-react'
import { useState } from 'react'
import type { RoutineActivityQuery } from '../../../../shared/records/routineStorage.ts'
import type { RoutineId } from '../../../../shared/records/routines.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { decodeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Disclosure } from '../../shell/elements/Disclosure.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { Picker } from '../../shell/elements/Picker.tsx'
import { SegmentedControl } from '../../shell/elements/SegmentedControl.tsx'
import { useAction } from '../../shell/state/useAction.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import styles from './SavedChangesPanel.module.css'

type Stream = RoutineActivityQuery['stream']

/**
 * The chosen stream's label is looked up here with an assertion, so each stream that can be chosen
 * needs an entry.
 */
const streams: { value: Stream; label: string }[] = [
  { value: 'batches', label: 'Batches' },
  { value: 'changes', label: 'Changes' },
  { value: 'recovery', label: 'Recovery' },
]

/**
 * The present page is the one that the last cursor leads to. [] is page 1, ['a'] is page 2 and
 * ['a', 'b'] is page 3, so going back is just dropping the last cursor.
 */
interface Place {
  stream: Stream
  routineId?: RoutineId
  /** Leads to each page after the first, up to the present one. */
  cursors: string[]
}

/** What a run has saved, each change with the way to take it back. */
export function SavedChangesPanel({ occurrenceId }: { occurrenceId: string }) {
  // The child is a function, so SavedChanges is created, and starts to read, only when Disclosure
  // calls it. The key resets the stream, the filter and the page for another run.
  return (
    <Disclosure title="Saved changes and earlier batches" className={styles.panel}>
      {() => <SavedChanges key={occurrenceId} occurrenceId={occurrenceId} />}
    </Disclosure>
  )
}

function SavedChanges({ occurrenceId }: { occurrenceId: string }) {
  const formatTime = useTimeFormat()
  const [place, setPlace] = useState<Place>({ stream: 'batches', cursors: [] })
  const { stream, routineId, cursors } = place
  const cursor = cursors.at(-1)
  const undoing = useAction()
  // The change is spread last, so cursors in it win over the reset to []. Changing the stream
  // keeps the routine, and changing the routine keeps the stream. A failure of an earlier undo is
  // cleared as well.
  const show = (change: Partial<Place>) => {
    undoing.setFailure(null)
    setPlace({ ...place, cursors: [], ...change })
  }

  const read = async () => {
    try {
      // Without a cursor this asks for the first page. routineId is undefined until the user picks
      // one, and the picker then shows the routine that the page itself names.
      return await BridgeClient.inspectRoutineHistory({ occurrenceId, stream, routineId, cursor })
    } catch (error) {
      // The pages have moved since the last one was read.
      if (cursor && decodeBridgeError(error).code === 'conflict') show({})
      // Thrown on in each case, so the read still counts as failed. A conflict on the first page
      // isn't answered with show, which would otherwise lead back to the same page.
      throw error
    }
  }
  const name = JSON.stringify(['saved changes', occurrenceId, place])
  const { value: page, failure, refresh } = useRefreshed(name, read, { stateIntervalMs: 5000 })
  // The token names the action, so undoing.running tells which button says "Undoing…" while all of
  // them are disabled.
  const undo = (token: string) =>
    undoing.run(token, async () => {
      await BridgeClient.undoRoutineHistory(token)
      // Reached only after a successful undo; a failed one leaves the user on the same page with
      // the message.
      show({})
      // Needed on top of show: on the first page the place has the same content as before, so the
      // name doesn't change and wouldn't cause a new read by itself.
      refresh()
    })
  const isUndoing = undoing.running !== null
  // Paging waits for the page as well, since the next cursor comes from it. A failed read ends the
  // wait, so "Newer" still works from a later page.
  const isBusy = isUndoing || (!page && !failure)
  const { label } = streams.find(({ value }) => value === stream)!
  // The second test keeps the Recovery option in place while its own page is loading or when that
  // page reports none; otherwise the selected option would vanish from the control.
  const hasRecovery = page?.hasRecovery || stream === 'recovery'
  return (
    <div className={styles.body}>
      <div className={styles.controls}>
        <SegmentedControl
          label="History entries"
          options={streams.filter(({ value }) => value !== 'recovery' || hasRecovery)}
          value={stream}
          disabled={isUndoing}
          onChange={(stream) => show({ stream })}
        />
        {page && page.routines.length > 1 && (
          <Picker
            label="Routine"
            hiddenLabel
            options={page.routines.map((id) => ({ value: id, label: id.replaceAll('-', ' ') }))}
            value={page.routineId}
            disabled={isUndoing}
            onChange={(routineId) => show({ routineId })}
          />
        )}
        <IconButton
          label="Refresh saved changes"
          icon={<RotateCw size={16} aria-hidden />}
          disabled={isUndoing}
          onClick={() => {
            // Goes back to the newest entries rather than re-reading the present page, whose
            // cursor may no longer hold.
            show({})
            refresh()
          }}
        />
      </div>
      {(undoing.failure ?? failure) && <Notice tone="danger">{undoing.failure ?? failure}</Notice>}
      {!page && !failure && <p role="status">Loading…</p>}
      {page && (
        <ul aria-label={`${label} in this run`}>
          {page.items.map(({ id, title, detail, occurredAt, status, undo: token }) => (
            <li key={id} className={styles.item}>
              <div>
                <p>{title}</p>
                {detail && <small>{detail}</small>}
                <small>
                  {status} · {formatTime(occurredAt, 'dateTime')}
                </small>
              </div>
              {token && (
                <Button
                  kind="quiet"
                  small
                  icon={<Undo2 size={14} aria-hidden />}
                  aria-label={stream === 'recovery' ? `Undo recovery: ${title}` : `Undo ${title}`}
                  disabled={isUndoing}
                  onClick={() => undo(token)}
                >
                  {undoing.running === token
                    ? 'Undoing…'
                    : stream === 'recovery'
                      ? 'Undo recovery'
                      : 'Undo'}
                </Button>
              )}
            </li>
          ))}
        </ul>
      )}
      {page?.items.length === 0 && <p className={styles.quiet}>No saved {label.toLowerCase()}.</p>}
      {(cursors.length > 0 || page?.nextCursor) && (
        <nav aria-label="Saved history pages" className={styles.pager}>
          <Button
            kind="quiet"
            small
            icon={<ChevronLeft size={14} aria-hidden />}
            disabled={isBusy || !cursors.length}
            onClick={() => show({ cursors: cursors.slice(0, -1) })}
          >
            Newer
          </Button>
          <span>Page {cursors.length + 1}</span>
          <Button
            kind="quiet"
            small
            disabled={isBusy || !page?.nextCursor}
            onClick={() => show({ cursors: [...cursors, page!.nextCursor!] })}
          >
            Earlier
            <ChevronRight size={14} aria-hidden />
          </Button>
        </nav>
      )}
    </div>
  )
}
