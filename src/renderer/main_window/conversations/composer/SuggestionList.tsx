/*
 * Draws suggestions as a listbox and reports pointing and choosing to its owner, which holds the
 * index. The list itself never takes the focus, so the user can go on typing.
 */
import { type ReactNode, useEffect, useRef } from 'react'
import styles from './SuggestionList.module.css'
import { suggestionId } from './useSuggestions.ts'

interface Suggestion {
  id: string
  icon: ReactNode
  title: string
  detail?: string
}

interface Props {
  label: string
  id: string
  suggestions: Suggestion[]
  /** The entry that Enter chooses. */
  index: number
  /**
   * Moving the pointer over an entry makes it the one that Enter chooses, so mouse and keyboard
   * share one index.
   */
  onPoint: (index: number) => void
  onChoose: (index: number) => void
}

/** What the user may mean, above the field in which they write. */
export function SuggestionList({ label, id, suggestions, index, onPoint, onChoose }: Props) {
  const list = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // The children are the suggestions in order, so the index fits both. An index without an entry
    // does nothing, and "nearest" leaves a visible entry where it is.
    list.current!.children[index]?.scrollIntoView({ block: 'nearest' })
  }, [index])
  return (
    <div ref={list} id={id} role="listbox" aria-label={label} className={styles.list}>
      {suggestions.map((suggestion, place) => (
        <button
          key={suggestion.id}
          id={suggestionId(id, place)}
          type="button"
          role="option"
          tabIndex={-1}
          aria-selected={place === index}
          onPointerMove={() => onPoint(place)}
          // The focus stays in the field.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => onChoose(place)}
        >
          {suggestion.icon}
          <strong>{suggestion.title}</strong>
          <span>{suggestion.detail}</span>
        </button>
      ))}
    </div>
  )
}
