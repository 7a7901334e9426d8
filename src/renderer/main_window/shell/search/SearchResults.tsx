import { SearchX } from 'lucide-react'
import type { KeyboardEvent, RefObject } from 'react'
import { Button } from '../elements/Button.tsx'
import { EmptyState } from '../elements/EmptyState.tsx'
import { Notice } from '../elements/Notice.tsx'
import { SearchResultRow } from './SearchResultRow.tsx'
import styles from './SearchResults.module.css'
import { searchLimit, type useMemorySearch } from './useMemorySearch.ts'

interface Props extends ReturnType<typeof useMemorySearch> {
  listRef: RefObject<HTMLUListElement | null>
  onSelect: (documentId: string) => void
  /** Leads the keyboard back to the text. */
  onLeave: () => void
}

export function SearchResults(props: Props) {
  const { query, results, shown, error, isSearching, listRef, onSelect, onLeave } = props
  const isEmpty = !isSearching && !error && results.length === 0

  const pressInList = (event: KeyboardEvent) => {
    // The field gets the focus before the letter arrives, so it is written there.
    if (isTyping(event)) return onLeave()
    const row = (event.target as Element).closest('li')
    if (!row || (event.key !== 'ArrowDown' && event.key !== 'ArrowUp')) return
    event.preventDefault()
    const next = event.key === 'ArrowDown' ? row.nextElementSibling : row.previousElementSibling
    if (next) next.querySelector('button')!.focus()
    else if (event.key === 'ArrowUp') onLeave()
  }

  const retry = () => {
    props.retry()
    onLeave()
  }
  const showMore = () => {
    props.showMore()
    requestAnimationFrame(() => listRef.current?.children[shown]?.querySelector('button')?.focus())
  }

  // The last results stay in sight while newer ones are on their way, but can't be opened.
  return (
    <div className={styles.results} inert={isSearching} data-searching={isSearching}>
      {error && (
        <Notice
          tone="danger"
          action={
            <Button small onClick={retry}>
              Retry search
            </Button>
          }
        >
          Memory unavailable: {error}
        </Notice>
      )}
      {isEmpty && <EmptyState icon={<SearchX size={22} />} title="No matching memory." />}
      <ul ref={listRef} aria-label="Search results" onKeyDown={pressInList}>
        {results.slice(0, shown).map((result) => (
          <li key={result.path}>
            <SearchResultRow result={result} query={query} onSelect={onSelect} />
          </li>
        ))}
      </ul>
      {results.length > shown && (
        <Button kind="quiet" className={styles.more} onClick={showMore}>
          More results
        </Button>
      )}
      {results.length === searchLimit && shown >= searchLimit && (
        <p className={styles.limit}>
          Showing the first 200 memory matches. Refine your search to narrow the results.
        </p>
      )}
    </div>
  )
}

function isTyping({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) {
  if (ctrlKey || metaKey || altKey) return false
  return key === 'Backspace' || (key.length === 1 && key !== ' ')
}
