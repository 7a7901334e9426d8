import { createContext, useContext } from 'react'

interface NavRail {
  open: boolean
  /** Expands or collapses the rail, and remembers the choice. */
  setOpen: (open: boolean) => void
  /** Where a page places navigation of its own. */
  target: HTMLElement | null
}

export const NavRailContext = createContext<NavRail | null>(null)

export function useContextNavigation() {
  const rail = useContext(NavRailContext)
  if (rail) return rail
  throw new Error('Contextual navigation must be rendered inside the application shell.')
}
