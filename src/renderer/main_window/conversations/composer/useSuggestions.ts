import { type KeyboardEvent, useId, useState } from 'react'

const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 }

/**
 * A list from which the user chooses while the focus stays in the field below it.
 * @param query What the list answers: with another text its first entry is the chosen one again.
 */
export function useSuggestions<Item>(
  query: string,
  items: readonly Item[],
  onChoose: (item: Item) => void,
) {
  const listId = useId()
  const [pointed, setPointed] = useState({ query, index: 0 })
  const count = items.length
  const index = pointed.query === query ? Math.min(pointed.index, Math.max(0, count - 1)) : 0
  const point = (next: number) => setPointed({ query, index: next })

  return {
    list: { id: listId, index, onPoint: point },
    field: {
      'aria-autocomplete': 'list' as const,
      'aria-controls': count > 0 ? listId : undefined,
      'aria-activedescendant': count > 0 ? suggestionId(listId, index) : undefined,
    },
    /**
     * Answers whether the key was one for the list.
     * @param choosingKeys Take the entry that is pointed at.
     */
    press(event: KeyboardEvent, choosingKeys = ['Enter']) {
      const { key, shiftKey, nativeEvent } = event
      const step = steps[key]
      const isChoice = choosingKeys.includes(key)
      if (count === 0 || shiftKey || nativeEvent.isComposing || !(step || isChoice)) return false
      event.preventDefault()
      if (step) point((index + step + count) % count)
      else onChoose(items[index]!)
      return true
    },
  }
}

export const suggestionId = (listId: string, index: number) => `${listId}-${index}`
