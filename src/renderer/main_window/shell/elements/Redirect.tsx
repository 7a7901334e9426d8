import { useEffect } from 'react'
import { useRedirect } from '../state/useRedirect.ts'

/** Stands for a path that only leads to another one. */
export function Redirect({ to }: { to: string }) {
  const redirect = useRedirect()
  useEffect(() => redirect(to), [redirect, to])
  return null
}
