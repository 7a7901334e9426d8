import { type KeyboardEvent, type RefObject, useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'

/** What the panel at a button needs to know of it. */
export interface PopoverPlace {
  id: string
  buttonRef: RefObject<HTMLButtonElement | null>
  /** The button has the focus again before `next` runs, so a dialog opened by it returns there. */
  close: (next?: () => void) => void
}

const openingKeys = ['Enter', ' ', 'ArrowDown', 'ArrowUp']

export type PopoverButton = ReturnType<typeof usePopover>['button']

/**
 * The side of the button at which something opens.
 * @param load Fetches the code of what opens, which the start does without.
 */
export function usePopover(kind: 'dialog' | 'listbox' | 'menu', load: () => Promise<unknown>) {
  const id = useId()
  const buttonRef = useRef<HTMLButtonElement>(null)
  const [isOpen, setOpen] = useState(false)
  const place: PopoverPlace = {
    id,
    buttonRef,
    close(next) {
      flushSync(() => setOpen(false))
      buttonRef.current?.focus()
      next?.()
    },
  }
  return {
    isOpen,
    place,
    /** For the button itself. */
    button: {
      ref: buttonRef,
      'aria-haspopup': kind,
      'aria-expanded': isOpen,
      'aria-controls': isOpen ? id : undefined,
      onClick: () => setOpen(true),
      onKeyDown(event: KeyboardEvent) {
        if (!openingKeys.includes(event.key)) return
        // As a click, this would count as one of a screen reader, for which the list focuses nothing.
        event.preventDefault()
        setOpen(true)
      },
      // The code is there by the time of the press.
      onPointerEnter: () => void load(),
      onFocus: () => void load(),
    },
  }
}
