import { createContext } from 'react'

export interface LinkActions {
  /** Inert text is staged or quoted: no link in it does anything. */
  linkBehavior?: 'interactive' | 'inert'
  /** Gets the target of a link to a memory document. */
  onWikilink?: (target: string) => void
  onLibraryItem?: (itemId: string) => void
}

export const LinkActionsContext = createContext<LinkActions>({})
