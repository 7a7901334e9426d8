/*
 * Shows one answer as Markdown under the assistant's name, with a foot for copying it and for its
 * age. A very long text is drawn up to a limit that the user can raise, while copying takes the
 * text whole. Whether it is a search match or an earlier answer is decided by the caller and
 * changes only the marks.
 */
import { Bot, Check, Copy } from 'lucide-react'
import { useState } from 'react'
import { cutText } from '../../../../shared/memory/cutText.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { useCopying } from '../../shell/helpers/useCopying.ts'
import { useSharedNow } from '../../shell/helpers/useSharedNow.ts'
import { MarkdownView } from '../../shell/reader/MarkdownView.tsx'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import styles from './ResponseBlock.module.css'
import { relativeTimeText } from './relativeTimeText.ts'

interface Props {
  assistantName: string
  text: string
  occurredAt: string
  /** A search found it. */
  isMatch?: boolean
  /** A later answer of the same run has taken its place. */
  isEarlier?: boolean
  onOpenLibraryItem: (itemId: string) => void
}

/** More than a model writes in its senses. One that finds no end must not fill the window's memory. */
const longestPart = 300_000

/** What the assistant says. */
export function ResponseBlock(props: Props) {
  const { assistantName, text, occurredAt, isMatch, isEarlier, onOpenLibraryItem } = props
  // A text of 700,000 characters first shows 300,000. One press makes that 600,000, a second
  // 900,000, and the button is gone. The length stays as it is when `text` changes.
  const [shownLength, setShownLength] = useState(longestPart)
  return (
    <article
      className={styles.response}
      data-response
      data-conversation-search-match={isMatch || undefined}
    >
      <header>
        <Bot size={16} strokeWidth={1.75} aria-hidden />
        <h2>
          {assistantName}
          {isEarlier && ' · Earlier response'}
        </h2>
      </header>
      <MarkdownView markdown={cutText(text, shownLength)} onLibraryItem={onOpenLibraryItem} />
      {text.length > shownLength && (
        <Button
          small
          className={styles.more}
          onClick={() => setShownLength(shownLength + longestPart)}
        >
          Show more
        </Button>
      )}
      <ResponseCopyButton key={occurredAt} text={text} occurredAt={occurredAt} />
    </article>
  )
}

/**
 * Its `key` is the time of the answer, so an answer with another time gets a new button, without a
 * leftover “Copied”.
 */
function ResponseCopyButton({ text, occurredAt }: Pick<Props, 'text' | 'occurredAt'>) {
  const { state, message, copy } = useCopying(text)
  // The clock and the copy state are used here and not in `ResponseBlock`, so that their changes
  // redraw this foot without the Markdown above it.
  const now = useSharedNow()
  const format = useTimeFormat()
  const isCopied = state === 'copied'
  return (
    <footer className={styles.foot} data-copy-state={state}>
      <IconButton
        small
        label={isCopied ? 'Copied response' : 'Copy response'}
        title={isCopied ? 'Copied' : 'Copy response'}
        icon={isCopied ? <Check size={15} /> : <Copy size={15} />}
        disabled={state === 'copying' || text.trim() === ''}
        onClick={copy}
      />
      <time dateTime={occurredAt} title={format(occurredAt, 'exact')}>
        {relativeTimeText(occurredAt, now)}
      </time>
      <span role="status">{message}</span>
    </footer>
  )
}
