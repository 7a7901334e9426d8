import { useCallback, useEffect, useState } from 'react'
import { useLocation } from 'react-router'

const storageKey = 'tav.conversations.context-navigation'
const wideWindow = '(min-width: 1101px)'

/** Whether the rail shows its labels: the user's choice, as long as the window has the room. */
export function useRailExpansion() {
  const [wide, setWide] = useState(() => matchMedia(wideWindow).matches)
  const [open, setOpen] = useState(() => wide && isWanted())

  useEffect(() => {
    const width = matchMedia(wideWindow)
    const change = () => {
      setWide(width.matches)
      setOpen(width.matches && isWanted())
    }
    width.addEventListener('change', change)
    return () => width.removeEventListener('change', change)
  }, [])

  const choose = useCallback(
    (next: boolean) => {
      // In a narrow window it only opens for a moment.
      if (wide) localStorage.setItem(storageKey, next ? 'expanded' : 'collapsed')
      setOpen(next)
    },
    [wide],
  )

  // There it lies over the page that the user has chosen.
  const { key } = useLocation()
  // biome-ignore lint/correctness/useExhaustiveDependencies: each navigation closes it.
  useEffect(() => {
    if (!matchMedia(wideWindow).matches) setOpen(false)
  }, [key])
  return { open, wide, choose }
}

function isWanted() {
  return localStorage.getItem(storageKey) !== 'collapsed'
}
