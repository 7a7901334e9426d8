/*
 * Lists the found tasks and lets the user accept, dismiss or reword them, one by one or as a
 * selection. Each decision goes through one function that sends the request, marks the rows as
 * settled and then reads the list again. The rows hold no state: selection, decisions and the text
 * being edited live in the parent, keyed by candidate id. These ids can outlast the page they came
 * from, so the selection is checked against the latest page before it is used.
 */
import { useState } from 'react'
import type { ObligationCandidate } from '../../../../shared/records/tasks.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { ActionRow } from '../../shell/elements/ActionRow.tsx'
import { Button } from '../../shell/elements/Button.tsx'
import { Checkbox } from '../../shell/elements/Checkbox.tsx'
import { EmptyState } from '../../shell/elements/EmptyState.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { TextField } from '../../shell/elements/TextField.tsx'
import { useListHold } from '../../shell/elements/useListHold.ts'
import { useSteadyRows } from '../../shell/elements/useSteadyRows.ts'
import { useAction } from '../../shell/state/useAction.ts'
import styles from './TaskBatchReview.module.css'
import { UnreadTasks } from './TaskNotices.tsx'
import type { SettledAs } from './TaskSuggestionRow.tsx'
import { useTaskReading } from './useTaskReading.ts'

/** All tasks that were found for the user, to be accepted or dismissed together. */
export function TaskBatchReview({ sourceSearch }: { sourceSearch: string }) {
  // The search text is part of the key, so readings for different searches are told apart.
  const {
    value: page,
    failure: readFailure,
    refresh,
  } = useTaskReading(`task review ${sourceSearch}`, () => readCandidates(sourceSearch))
  const { isHeld, area } = useListHold()
  const found = { name: 'found', items: page?.items ?? [] }
  // One group goes in, so it is read back at index 0. The hold is passed along because rows that
  // move under the pointer would invite a wrong click.
  const items = useSteadyRows([found], ({ candidateId }) => candidateId, isHeld)[0]!.items
  // Decisions that went through, by candidate id. A row that is still shown after its decision
  // takes its label and its disabled checkbox from here.
  const [settled, setSettled] = useState<ReadonlyMap<string, SettledAs>>(new Map())
  // What was ticked, never pruned; the batch buttons use `selected` instead.
  const [selection, setSelection] = useState<ReadonlySet<string>>(new Set())
  // Holds a single row, so starting to edit another one gives up the text of the first.
  const [edited, setEdited] = useState<{ candidateId: string; text: string } | null>(null)
  const { run, running, failure } = useAction()

  const waiting = new Set(page?.items.map(({ candidateId }) => candidateId))
  // Drops ids that the latest page lacks or that are settled. With a, b and c ticked, a settled
  // and c gone from the page, only b is sent. Before the first page the set is empty, and so is
  // the result.
  const selected = [...selection].filter((id) => waiting.has(id) && !settled.has(id))
  // The common path for batch, single and edited decisions. The action's name joins the decision
  // and the ids, such as 'accept a b', which tells actions on different rows apart.
  const settle = (candidateIds: string[], as: SettledAs, request: () => Promise<unknown>) =>
    run(`${as} ${candidateIds.join(' ')}`, async () => {
      // There is no catch: an error skips the marking, still causes the new reading, and then
      // reaches `run`, whose failure is shown below the list.
      try {
        await request()
        // Builds on the state at that moment, not on the one from when the request began, so
        // decisions that ended meanwhile are kept.
        setSettled((known) => new Map([...known, ...candidateIds.map((id) => [id, as] as const)]))
      } finally {
        // Also after a failure: one of them may be gone, and would make each further try fail.
        refresh()
      }
    })
  const resolve = (candidateIds: string[], as: SettledAs) =>
    settle(candidateIds, as, () => BridgeClient.resolveObligationCandidates(candidateIds, as))

  // Only for a reading that never gave a page. A failure with a page in hand leaves the rows in
  // place and shows up below them.
  if (!page) return <UnreadTasks failure={readFailure} onRetry={refresh} />
  if (items.length === 0) return <EmptyState title="Nothing to review." />
  const isIdle = selected.length === 0 || running !== null
  return (
    <div className={styles.review} {...area}>
      <div className={styles.bar}>
        <Button small disabled={isIdle} onClick={() => resolve(selected, 'accept')}>
          Accept selected
        </Button>
        <Button small disabled={isIdle} onClick={() => resolve(selected, 'dismiss')}>
          Dismiss selected
        </Button>
      </div>
      <ul>
        {items.map((candidate) => (
          <ReviewRow
            key={candidate.candidateId}
            candidate={candidate}
            settledAs={settled.get(candidate.candidateId) ?? null}
            isSelected={selection.has(candidate.candidateId)}
            onSelect={(isSelected) => {
              // A copy, because React takes the same set object for an unchanged state and would
              // not draw the tick.
              const next = new Set(selection)
              if (isSelected) next.add(candidate.candidateId)
              else next.delete(candidate.candidateId)
              setSelection(next)
            }}
            editedText={edited?.candidateId === candidate.candidateId ? edited.text : null}
            onEdit={(text) => setEdited({ candidateId: candidate.candidateId, text })}
            onResolve={(as) => resolve([candidate.candidateId], as)}
            onSave={async (text) => {
              const { candidateId } = candidate
              // The field is closed inside the request, after the bridge has accepted the text. If
              // that fails, the row stays in editing with the words intact.
              await settle([candidateId], 'accept', async () => {
                await BridgeClient.editAndAcceptObligationCandidate(candidateId, { text })
                setEdited(null)
              })
            }}
          />
        ))}
      </ul>
      {(failure || readFailure) && (
        <div className={styles.failure}>
          <Notice tone="danger">{failure ?? readFailure}</Notice>
        </div>
      )}
    </div>
  )
}

interface RowProps {
  candidate: ObligationCandidate
  settledAs: SettledAs | null
  isSelected: boolean
  onSelect: (isSelected: boolean) => void
  /** Null while the text isn't edited. */
  editedText: string | null
  onEdit: (text: string) => void
  onResolve: (as: SettledAs) => void
  onSave: (text: string) => void
}

/**
 * Draws a candidate as waiting, being edited or settled. The three buttons show only while it
 * waits, the save button only while it is edited, and a settled row shows the outcome where its
 * source stood.
 */
function ReviewRow({
  candidate: { draft },
  settledAs,
  isSelected,
  onSelect,
  editedText,
  onEdit,
  onResolve,
  onSave,
}: RowProps) {
  // Undefined while nothing is edited and empty when only blanks are typed; both keep the save
  // button from acting. '  Call back ' is saved as 'Call back'.
  const text = editedText?.trim()
  return (
    <ActionRow
      isSettled={settledAs !== null}
      mark={
        <Checkbox
          className={styles.select}
          label={<span className="visuallyHidden">Select {draft.text}</span>}
          checked={isSelected && !settledAs}
          disabled={settledAs !== null}
          onChange={({ target }) => onSelect(target.checked)}
        />
      }
      title={
        editedText === null ? (
          draft.text
        ) : (
          <TextField
            label="Task text"
            hiddenLabel
            maxLength={500}
            autoFocus
            value={editedText}
            onChange={({ target }) => onEdit(target.value)}
          />
        )
      }
      details={
        <p dir="auto">
          {settledAs
            ? settledAs === 'accept'
              ? 'Added to Tasks.'
              : 'Dismissed.'
            : draft.sources[0]!.label}
        </p>
      }
      facts={
        editedText !== null && (
          <Button small disabled={!text} onClick={() => text && onSave(text)}>
            Save & accept
          </Button>
        )
      }
      actions={
        editedText === null &&
        !settledAs && (
          <>
            <Button small onClick={() => onResolve('accept')}>
              Accept
            </Button>
            <Button small onClick={() => onEdit(draft.text)}>
              Edit
            </Button>
            <Button small onClick={() => onResolve('dismiss')}>
              Dismiss
            </Button>
          </>
        )
      }
    />
  )
}

/** The first ones, or all that have the text that the user came to find. */
async function readCandidates(text: string) {
  // Without a search, one page is enough, and it keeps its own cursor.
  if (!text) return BridgeClient.obligationReview()
  const items: ObligationCandidate[] = []
  let cursor: string | null = null
  // The first request goes out with a null cursor, which is also the sign for the end, so the
  // check has to come last. With 450 candidates and full pages of 200, this makes three requests.
  do {
    const page = await BridgeClient.obligationReview(cursor, 200)
    // The whole text must match, including case: the search comes from a known task text and isn't
    // a phrase to look for within others.
    items.push(...page.items.filter(({ draft }) => draft.text === text))
    cursor = page.nextCursor
  } while (cursor)
  // All pages have been read, so there is nothing to go on to.
  return { items, nextCursor: null }
}
