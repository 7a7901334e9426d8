/*
 * Shows lately made repairs behind a disclosure and undoes one on request. The list is mounted
 * only while the disclosure is open, so reading starts with opening, and closing drops the list's
 * own state. An undo runs under its receipt id, tells the parent how it went, and then reads the
 * list again. That one id also drives the rows: it marks the busy button and blocks the others.
 */
import { useState } from 'react'
import { findingMeaning } from '../../../shared/health/findingMeaning.ts'
import type { RepairReceiptSummary } from '../../../shared/records/memoryHealth.ts'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { Button } from '../shell/elements/Button.tsx'
import { Disclosure } from '../shell/elements/Disclosure.tsx'
import { LoadingPanel } from '../shell/elements/LoadingPanel.tsx'
import { Notice } from '../shell/elements/Notice.tsx'
import { countLabel } from '../shell/helpers/countLabel.ts'
import { useAppStore } from '../shell/state/AppStore.ts'
import { useAction } from '../shell/state/useAction.ts'
import { useRefreshed } from '../shell/state/useRefreshed.ts'
import { useTimeFormat } from '../shell/state/useTimeFormat.ts'
import styles from './RecentRepairs.module.css'
import { useRowFocus } from './useRowFocus.ts'

interface Props {
  /** Another one whenever there may be new repairs. */
  revision: string
  /** Called with false when something had to stay, since it was edited after the repair. */
  onUndone: (isWhole: boolean) => Promise<void>
}

/** The repairs made lately, each of which can be taken back. */
export function RecentRepairs({ revision, onUndone }: Props) {
  const [isOpen, setOpen] = useState(false)
  return (
    <Disclosure title="Recent repairs" className={styles.history} onOpenChange={setOpen}>
      {isOpen && <RepairList revision={revision} onUndone={onUndone} />}
    </Disclosure>
  )
}

function RepairList({ revision, onUndone }: Props) {
  // The list has two sources: useRefreshed reads it, with the revision passed along, and take puts
  // in the answer that undo fetches itself.
  const {
    value: repairs,
    failure: isUnavailable,
    take,
  } = useRefreshed('recent repairs', BridgeClient.recentMemoryHealthRepairs, { revision })
  const [undoFailure, setUndoFailure] = useState<string | null>(null)
  const { run, running, failure } = useAction<string>()
  const { list, onFocus } = useRowFocus(repairs)

  // Clears the last undo's message first, so that an old failure does not stand beside a new
  // attempt. A failed status does not end the work: the parent still hears false and the list is
  // still read again, as some of the files may have changed.
  const undo = (receiptId: string) => {
    setUndoFailure(null)
    run(receiptId, async (signal) => {
      const { status, message } = await BridgeClient.undoMemoryHealthRepair(receiptId)
      // Once aborted, neither the message, the parent nor the list is touched, though the undo
      // itself has already been sent.
      if (signal.aborted) return
      if (status === 'failed') setUndoFailure(message)
      // Awaited before the list is read, so the parent's own work is over when the rows change. If
      // it throws, the list is not read here.
      await onUndone(status !== 'failed')
      take(await BridgeClient.recentMemoryHealthRepairs())
    })
  }
  const unavailable = isUnavailable && 'Repair history is unavailable. Close and reopen to retry.'
  // One notice at a time: a thrown error comes before a refused undo, and that before a failed
  // read. Any of them also hides the loading panel.
  const problem = failure ?? undoFailure ?? unavailable
  return (
    <>
      {problem && <Notice tone="danger">{problem}</Notice>}
      {!repairs && !problem && <LoadingPanel>Loading repairs…</LoadingPanel>}
      {repairs?.length === 0 && <p className={styles.none}>No recent repairs.</p>}
      <ul ref={list} className={styles.repairs} onFocus={onFocus}>
        {repairs?.map((repair) => (
          <RepairRow
            key={repair.receiptId}
            repair={repair}
            running={running}
            onUndo={() => undo(repair.receiptId)}
          />
        ))}
      </ul>
    </>
  )
}

interface RowProps {
  repair: RepairReceiptSummary
  /**
   * Receipt id of the undo under way, in whichever row it is; null when there is none.
   */
  running: string | null
  onUndo: () => void
}

function RepairRow({ repair, running, onUndo }: RowProps) {
  const format = useTimeFormat()
  const time = format(repair.occurredAt, 'dateTime')
  const isRunning = running === repair.receiptId
  // Undefined when no document in the store has this path; the name then falls back to the path.
  const title = useAppStore(
    ({ documents }) => documents.find(({ path }) => path === repair.path)?.title,
  )
  // The files that stand for missing memories are named by a number.
  const name = repair.path?.includes('/_references/') ? (title ?? repair.path) : repair.path
  // The parts of the small text may be false, null or empty, and filter(Boolean) drops these
  // before joining. A repair with only an outcome and a reason thus gets a single separator.
  return (
    <li>
      <time dateTime={repair.occurredAt}>{time}</time>
      <span>
        {name && <strong>{name}</strong>}
        <small>
          {[
            describeOutcome(repair),
            repair.trashedPaths.length > 0 && `Now in the trash: ${repair.trashedPaths.join(', ')}`,
            repair.reason,
            repair.ruleId && `Found: ${findingMeaning(repair.ruleId)}`,
          ]
            .filter(Boolean)
            .join(' · ')}
        </small>
      </span>
      {repair.canUndo && (
        <Button
          small
          aria-label={`Undo repair from ${time}`}
          busy={isRunning}
          disabled={running !== null}
          onClick={onUndo}
        >
          {isRunning ? 'Undoing…' : 'Undo'}
        </Button>
      )}
    </li>
  )
}

/**
 * Counts file changes only for a success. Every status besides 'succeeded' and 'failed' shares the
 * last text.
 */
function describeOutcome({ status, mutationCount }: RepairReceiptSummary) {
  if (status === 'succeeded') return countLabel(mutationCount, 'file change')
  return status === 'failed' ? 'Repair needs review; originals retained' : 'Not applied or undone'
}
