import { createContext, type ReactNode, use, useLayoutEffect } from 'react'
import { createPortal } from 'react-dom'

interface Head {
  /** The right end of the page's head. */
  controls: HTMLElement | null
  setTitle(title: string | null): void
}

export const TodayHeadContext = createContext<Head>({ controls: null, setTitle() {} })

interface Props {
  /** Without it, the page is called "Today". */
  title?: string | null
  /** The view's controls. */
  children?: ReactNode
}

/** What a view of Today shows in the head of the page, which stays when another view is chosen. */
export function TodayHead({ title = null, children }: Props) {
  const { controls, setTitle } = use(TodayHeadContext)
  useLayoutEffect(() => {
    setTitle(title)
    return () => setTitle(null)
  }, [setTitle, title])
  return controls && createPortal(children, controls)
}
