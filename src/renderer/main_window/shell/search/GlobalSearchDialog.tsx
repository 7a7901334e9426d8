import { Search, X } from 'lucide-react'
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'
import type { ConversationSummary } from '../../../../shared/records/conversations.ts'
import { AppDialog } from '../elements/AppDialog.tsx'
import { IconButton } from '../elements/IconButton.tsx'
import { SegmentedControl } from '../elements/SegmentedControl.tsx'
import styles from './GlobalSearchDialog.module.css'
import { SearchResults } from './SearchResults.tsx'
import { type SearchRow, type SearchScope, useSearch } from './useSearch.ts'

interface Props {
  onClose: () => void
  onSelectMemory: (documentId: string) => void
  onSelectConversation: (conversation: ConversationSummary) => void
  onAsk: () => void
}

const scopes = [
  { value: 'all', label: 'All' },
  { value: 'memory', label: 'Memory' },
  { value: 'conversations', label: 'Conversations' },
] as const

/** Finds what the user has written or discussed, from anywhere in the window. */
export function GlobalSearchDialog(props: Props) {
  const { onClose, onSelectMemory, onSelectConversation, onAsk } = props
  const [text, setText] = useState('')
  const [scope, setScope] = useState<SearchScope>('all')
  const [pressedKey, setPressedKey] = useState<string | null>(null)
  const query = text.trim()
  const search = useSearch(query, scope)
  const { rows, sources, isSearching } = search
  const field = useRef<HTMLInputElement>(null)
  const list = useRef<HTMLUListElement>(null)

  const open = (row: SearchRow) => {
    if (row.source === 'memory') onSelectMemory(row.result.id)
    else onSelectConversation(row.result)
    onClose()
  }

  // Whoever knows what they look for presses Enter or the arrow before the answer is there. A later
  // effect could come after the next letter, which has made the answer an old one.
  useLayoutEffect(() => {
    const [first] = rows
    // What is below may still change.
    if (!pressedKey || sources[0]!.isSearching || (first ? first.isOld : isSearching)) return
    setPressedKey(null)
    if (pressedKey === 'ArrowDown') list.current?.querySelector('button')?.focus()
    else if (first) open(first)
  })

  const pressAboveList = (event: KeyboardEvent) => {
    const isOfList = event.key === 'Enter' || event.key === 'ArrowDown'
    // Enter also ends the spelling of a word in some scripts.
    if (!isOfList || event.nativeEvent.isComposing) return
    // Otherwise the key would also act on what has the focus next.
    event.preventDefault()
    setPressedKey(event.key)
  }

  const busy = sources.find((source) => source.isSearching)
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
          aria-label="Search memory and conversations"
          placeholder="Search memory and conversations…"
          maxLength={120}
          autoComplete="off"
          spellCheck={false}
          value={text}
          onChange={(event) => {
            setText(event.target.value)
            setPressedKey(null)
          }}
          onKeyDown={pressAboveList}
        />
        <IconButton
          label="Close search"
          title="Close (Esc)"
          icon={<X size={18} />}
          onClick={onClose}
        />
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys are pressed on the choice in it. */}
      <div className={styles.scope} onKeyDown={pressAboveList}>
        <SegmentedControl label="Search scope" options={scopes} value={scope} onChange={setScope} />
      </div>
      {query ? (
        <SearchResults
          query={query}
          scope={scope}
          search={search}
          listRef={list}
          onOpen={open}
          onAsk={() => {
            onAsk()
            onClose()
          }}
          onLeave={() => field.current?.focus()}
        />
      ) : (
        <p className={styles.prompt}>Find a memory or something you discussed.</p>
      )}
      <footer className={styles.foot}>
        <span role="status">{busy && `Searching ${busy.name.toLowerCase()}…`}</span>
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
