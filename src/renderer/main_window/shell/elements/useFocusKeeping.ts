import { type MouseEvent, useState } from 'react'

/**
 * Disables a button or a box, except that one with the focus keeps it until the user moves on: the
 * browser would take it away, and whoever works from the keyboard would lose their place.
 */
export function useFocusKeeping(disabled = false) {
  const [hasFocus, setHasFocus] = useState(false)
  const isHeld = disabled && hasFocus
  return {
    disabled: disabled && !hasFocus,
    'aria-disabled': isHeld || undefined,
    onFocusCapture: () => setHasFocus(true),
    onBlurCapture: () => setHasFocus(false),
    onClickCapture: (event: MouseEvent) => {
      if (!isHeld) return
      event.preventDefault()
      event.stopPropagation()
    },
  }
}
