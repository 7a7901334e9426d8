import { Navigate } from 'react-router'
import { useMemorySession } from './MemorySession.tsx'

/** Opens the memory where the user left it. */
export function MemoryRouteRedirect() {
  return <Navigate to={useMemorySession().read().destination} replace />
}
