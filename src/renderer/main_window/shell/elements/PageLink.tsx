import type { ComponentProps, KeyboardEvent } from 'react'
import { useLocation, useNavigate } from 'react-router'

interface Props extends ComponentProps<'a'> {
  to: string
  /** For a link that stands for several pages. */
  isCurrent?: boolean
}

/**
 * Leads to another page of the window. It has no address: the browser would show it in the corner,
 * and open it elsewhere with Ctrl or the middle button, where it doesn't exist.
 */
export function PageLink({ to, isCurrent, ...link }: Props) {
  const navigate = useNavigate()
  const { pathname } = useLocation()
  // The second press of a double click comes before the page: going back would first lead to it again.
  const go = () => navigate(to, { replace: to === window.location.pathname })
  const press = (event: KeyboardEvent) => {
    if (event.key === 'Enter') go()
  }
  return (
    <a
      role="link"
      tabIndex={0}
      aria-current={(isCurrent ?? to === pathname) ? 'page' : undefined}
      // biome-ignore lint/a11y/useValidAnchor: it leads to a page, as a link does.
      onClick={go}
      onKeyDown={press}
      {...link}
    />
  )
}
