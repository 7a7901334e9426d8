/*
 * Shows what a search has brought: errors by source, an empty state, the rows, and notes on
 * results that were cut off. The search itself lives in the caller, which passes in its state and
 * the ref to the list. Much of the code moves the keyboard focus: arrows walk the rows, typing
 * leads back to the field through onLeave, and further results take the focus when they are added.
 */
import { SearchX } from 'lucide-react'
import type { KeyboardEvent, RefObject } from 'react'
import { Button } from '../elements/Button.tsx'
import { EmptyState } from '../elements/EmptyState.tsx'
import { Notice } from '../elements/Notice.tsx'
import { useAssistantName } from '../state/useAssistantName.ts'
import { ConversationResultRow, MemoryResultRow } from './SearchResultRow.tsx'
import styles from './SearchResults.module.css'
import type { SearchRow, SearchScope, useSearch } from './useSearch.ts'

interface Props {
  query: string
  scope: SearchScope
  search: ReturnType<typeof useSearch>
  /**
   * The caller uses it too, to focus the first row from the search field.
   */
  listRef: RefObject<HTMLUListElement | null>
  onOpen: (row: SearchRow) => void
  onAsk: () => void
  /** Leads the keyboard back to the text. */
  onLeave: () => void
}

const emptyTitles = {
  all: 'No matching results.',
  memory: 'No matching memory.',
  conversations: 'No matching conversations.',
}

export function SearchResults({ query, scope, search, listRef, onOpen, onAsk, onLeave }: Props) {
  const { rows, sources, isSearching, hasMore, cutSources } = search
  const assistantName = useAssistantName()
  // A failed source leaves open whether there are matches, so an error also rules out the empty
  // state.
  const isEmpty = rows.length === 0 && !isSearching && sources.every(({ error }) => !error)

  // Listens on the list, so keys pressed on the buttons in its rows arrive here by bubbling.
  const pressInList = (event: KeyboardEvent) => {
    // The field gets the focus before the letter arrives, so it is written there.
    if (isTyping(event)) return onLeave()
    const row = (event.target as Element).closest('li')
    if (!row || (event.key !== 'ArrowDown' && event.key !== 'ArrowUp')) return
    // Keeps the arrow from scrolling as well.
    event.preventDefault()
    const next = event.key === 'ArrowDown' ? row.nextElementSibling : row.previousElementSibling
    // Up from the first row returns to the field; down from the last one stays there.
    if (next) next.querySelector('button')!.focus()
    else if (event.key === 'ArrowUp') onLeave()
  }

  const showMore = () => {
    // New rows need not stand at the end. With 8 memory rows above 8 conversations, further memory
    // rows start at index 8, not 16. Rows keep their elements through their keys, so comparing
    // elements finds the first new one.
    const known = new Set(listRef.current!.children)
    search.showMore()
    // The new rows exist only after React has rendered, hence the wait for the next frame.
    requestAnimationFrame(() => {
      const added = [...(listRef.current?.children ?? [])].find((row) => !known.has(row))
      added?.querySelector('button')?.focus()
    })
  }

  return (
    <div className={styles.results}>
      {sources.map(
        ({ name, error, retry }) =>
          error && (
            <Notice
              key={name}
              tone="danger"
              action={
                <Button
                  small
                  onClick={() => {
                    retry()
                    // The notice goes away with its button once an answer without an error
                    // arrives, so the focus moves to the field now rather than getting lost then.
                    onLeave()
                  }}
                >
                  Retry search
                </Button>
              }
            >
              {name} unavailable: {error}
            </Notice>
          ),
      )}
      {isEmpty && (
        <EmptyState
          icon={<SearchX size={22} />}
          title={emptyTitles[scope]}
          text="Mail, calendar and imported documents are searched when you ask."
          actionLabel={`Ask ${assistantName}`}
          onAction={onAsk}
        />
      )}
      <ul ref={listRef} aria-label="Search results" onKeyDown={pressInList}>
        {rows.map((row) => (
          // The last results stay in sight while newer ones are on their way, but can't be opened.
          <li key={row.key} inert={row.isOld}>
            {row.source === 'memory' ? (
              <MemoryResultRow result={row.result} query={query} onSelect={() => onOpen(row)} />
            ) : (
              <ConversationResultRow
                result={row.result}
                query={query}
                onSelect={() => onOpen(row)}
              />
            )}
          </li>
        ))}
      </ul>
      {hasMore && (
        <Button kind="quiet" className={styles.more} disabled={isSearching} onClick={showMore}>
          More results
        </Button>
      )}
      {cutSources.map(({ noun, results }) => (
        <p key={noun} className={styles.limit}>
          Showing the first {results.length} {noun} matches. Refine your search to narrow the
          results.
        </p>
      ))}
    </div>
  )
}

/**
 * Tells text input from commands: "a" and Backspace count, while "ArrowDown" is longer than one
 * character and Ctrl+C has a modifier. Space is left out because it presses the focused button.
 */
function isTyping({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) {
  if (ctrlKey || metaKey || altKey) return false
  return key === 'Backspace' || (key.length === 1 && key !== ' ')
}
