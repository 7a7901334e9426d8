import { createContext } from 'react'

/** What scrolls the content of a `FullPage`; null outside it. */
export const PageAreaContext = createContext<HTMLElement | null>(null)
