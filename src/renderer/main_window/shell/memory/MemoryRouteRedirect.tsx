import { Redirect } from '../elements/Redirect.tsx'
import { useMemorySession } from './MemorySession.tsx'

/** Opens the memory where the user left it. */
export function MemoryRouteRedirect() {
  return <Redirect to={useMemorySession().read().destination} />
}
