import { useCallback } from 'react'
import { useLocation, useNavigate } from 'react-router'

/**
 * Puts another path in the place of the present one, unless the user has gone elsewhere: their press
 * changes the path at once, but a slow computer draws its page a moment later.
 */
export function useRedirect() {
  const { pathname, search } = useLocation()
  const navigate = useNavigate()
  return useCallback(
    (path: string) => {
      const { location } = window
      if (location.pathname + location.search === pathname + search)
        navigate(path, { replace: true })
    },
    [pathname, search, navigate],
  )
}
