import { Search, X } from 'lucide-react'
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'
import { AppDialog } from '../elements/AppDialog.tsx'
import { IconButton } from '../elements/IconButton.tsx'
import styles from './GlobalSearchDialog.module.css'
import { SearchResults } from './SearchResults.tsx'
import { useMemorySearch } from './useMemorySearch.ts'

interface Props {
  onClose: () => void
  onSelectMemory: (documentId: string) => void
}

/** Finds a memory by what it says, from anywhere in the window. */
export function GlobalSearchDialog({ onClose, onSelectMemory }: Props) {
  const [text, setText] = useState('')
  const [pressedKey, setPressedKey] = useState<string | null>(null)
  const query = text.trim()
  const search = useMemorySearch(query)
  const { isSearching, results } = search
  const field = useRef<HTMLInputElement>(null)
  const list = useRef<HTMLUListElement>(null)

  const select = (documentId: string) => {
    onSelectMemory(documentId)
    onClose()
  }

  // Whoever knows what they look for presses Enter or the arrow before the answer is there. A later
  // effect could come after the next letter, which has made the answer an old one.
  useLayoutEffect(() => {
    if (!pressedKey || isSearching) return
    setPressedKey(null)
    if (pressedKey === 'ArrowDown') list.current?.querySelector('button')?.focus()
    else if (results[0]) select(results[0].id)
  })

  const pressInField = (event: KeyboardEvent) => {
    const isOfList = event.key === 'Enter' || event.key === 'ArrowDown'
    // Enter also ends the spelling of a word in some scripts.
    if (!isOfList || event.nativeEvent.isComposing) return
    // Otherwise the key would also act on what has the focus next.
    event.preventDefault()
    setPressedKey(event.key)
  }

  return (
    <AppDialog
      ariaLabel="Search"
      className={styles.dialog}
      initialFocusRef={field}
      onRequestClose={onClose}
    >
      <div className={styles.head}>
        <Search size={20} strokeWidth={1.75} aria-hidden />
        <input
          ref={field}
          type="text"
          aria-label="Search memory"
          placeholder="Search memory…"
          maxLength={120}
          autoComplete="off"
          spellCheck={false}
          value={text}
          onChange={(event) => {
            setText(event.target.value)
            setPressedKey(null)
          }}
          onKeyDown={pressInField}
        />
        <IconButton
          label="Close search"
          title="Close (Esc)"
          icon={<X size={18} />}
          onClick={onClose}
        />
      </div>
      {query ? (
        <SearchResults
          {...search}
          query={query}
          listRef={list}
          onSelect={select}
          onLeave={() => field.current?.focus()}
        />
      ) : (
        <p className={styles.prompt}>Find a memory.</p>
      )}
      <footer className={styles.foot}>
        <span role="status">{isSearching && 'Searching memory…'}</span>
        <span className={styles.keys} aria-hidden>
          <span>
            <kbd>↑</kbd> <kbd>↓</kbd> to choose
          </span>
          <span>
            <kbd>↵</kbd> to open
          </span>
          <span>
            <kbd>Esc</kbd> to close
          </span>
        </span>
      </footer>
    </AppDialog>
  )
}
