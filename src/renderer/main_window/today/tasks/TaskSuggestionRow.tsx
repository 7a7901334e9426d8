/*
 * Shows one suggested task that the user can accept or dismiss, with the quotes it rests on folded
 * below. Both buttons go through one action that sends the decision over the bridge. Only after
 * that has succeeded does the row mark itself as settled and tell its parent. Opening the mail
 * behind a quote is a separate action with its own failure text, so it does not touch the
 * decision.
 */
import { Plus, X } from 'lucide-react'
import { useState } from 'react'
import type { ObligationCandidate, ObligationSource } from '../../../../shared/records/tasks.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { ActionRow, RowMark } from '../../shell/elements/ActionRow.tsx'
import { Disclosure } from '../../shell/elements/Disclosure.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import { useAction } from '../../shell/state/useAction.ts'
import styles from './TaskSuggestionRow.module.css'

/**
 * The same word is sent over the bridge as the decision and kept as the outcome that the row and
 * the card report.
 */
export type SettledAs = 'accept' | 'dismiss'

interface Props {
  candidate: ObligationCandidate
  onSettled: (as: SettledAs) => void
}

export function TaskSuggestionRow({ candidate: { candidateId, draft }, onSettled }: Props) {
  // Null until a decision has gone through. Nothing sets it back, so a settled row stays settled
  // for as long as it is mounted.
  const [settledAs, setSettledAs] = useState<SettledAs | null>(null)
  const { run, running, failure } = useAction<'settle'>()
  const settle = (as: SettledAs) =>
    run(
      'settle',
      async () => {
        // This has to come first: if it throws, the two lines below do not run, so the row can be
        // tried again and the parent does not read its lists for nothing.
        await BridgeClient.resolveObligationCandidates([candidateId], as)
        setSettledAs(as)
        onSettled(as)
      },
      () =>
        as === 'accept'
          ? 'Task could not be added. Try again.'
          : 'Suggestion could not be dismissed. Try again.',
    )
  // `running` blocks both buttons during the call and `settledAs` after it, since the row can stay
  // in sight when its decision is already made. Without the second, one suggestion could be
  // settled twice.
  const isBusy = running !== null || settledAs !== null
  // The title of the fold tells one thing at a time: a failure first, then the outcome, then the
  // due date with the first source. That last case needs at least one source in the draft.
  return (
    <ActionRow
      isSettled={settledAs !== null}
      mark={
        <RowMark
          label={`Add ${draft.text}`}
          icon={<Plus size={13} aria-hidden />}
          isMarked={settledAs === 'accept'}
          disabled={isBusy}
          onPress={() => settle('accept')}
        />
      }
      title={draft.text}
      details={
        // What is told stands in this line, for another one would move the rows below.
        <Disclosure
          title={
            failure ? (
              <span role="alert" className={styles.failure}>
                {failure}
              </span>
            ) : settledAs ? (
              <span role="status">{settledAs === 'accept' ? 'Added to Tasks.' : 'Dismissed.'}</span>
            ) : (
              // The date stands first, where the buttons never lie over it.
              `${draft.due ? `Due ${formatTime(draft.due.date, 'date')} · ` : ''}Source: ${draft.sources[0]!.label}`
            )
          }
        >
          {() =>
            draft.sources.map((source) => (
              <SuggestionSource
                key={source.sourceId}
                source={source}
                hasLabel={draft.sources.length > 1}
              />
            ))
          }
        </Disclosure>
      }
      actions={
        !settledAs && (
          <IconButton
            label="Dismiss"
            aria-label={`Dismiss ${draft.text}`}
            icon={<X size={16} />}
            small
            disabled={isBusy}
            onClick={() => settle('dismiss')}
          />
        )
      }
    />
  )
}

interface SourceProps {
  source: ObligationSource
  hasLabel: boolean
}

function SuggestionSource({ source, hasLabel }: SourceProps) {
  const { kind, label, quote, providerId, providerItemId } = source
  const { run, running, failure } = useAction<'open'>()
  const open = (threadId: string) =>
    run(
      'open',
      async () => {
        const { opened } = await BridgeClient.openEmail(threadId)
        // The bridge can answer without having opened the mail. Throwing here turns that answer
        // into the same failure as a call that breaks, so the user gets the message below in both
        // cases.
        if (!opened) throw new Error('The mail was not opened.')
      },
      () => 'The source email could not be opened. Its saved quote is shown here.',
    )
  // The label is left out for a single source, because the title of the fold already names it. The
  // button needs an email with an item id and no provider id; that item id is what is handed on as
  // the thread id.
  return (
    <div className={styles.quote}>
      {hasLabel && <p dir="auto">{label}</p>}
      <blockquote dir="auto">{quote}</blockquote>
      {kind === 'email' && providerItemId && !providerId && (
        <button type="button" disabled={running !== null} onClick={() => open(providerItemId)}>
          Open source email
        </button>
      )}
      {failure && <p role="alert">{failure}</p>}
    </div>
  )
}
