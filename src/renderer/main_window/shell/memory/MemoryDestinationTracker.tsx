/*
 * Watches the route and the workspace without drawing anything. While the workspace stays the same
 * it records the current memory page in the session; when it changes, it leaves a memory subpage
 * for the memory root.
 */
import { useLayoutEffect, useRef } from 'react'
import { useLocation } from 'react-router'
import { AppRoutes, collectionIdFromPath } from '../state/AppRoutes.ts'
import { useRedirect } from '../state/useRedirect.ts'
import { useMemorySession } from './MemorySession.tsx'

/**
 * The trailing slash leaves out the memory root itself, so the redirect target is never recorded
 * as a destination.
 */
const rememberedPages = Object.values<string>(AppRoutes).filter((path) =>
  path.startsWith(`${AppRoutes.memory}/`),
)

/** Remembers the memory page in sight; another workspace opens on its own one. */
export function MemoryDestinationTracker() {
  const session = useMemorySession()
  const redirect = useRedirect()
  const { pathname, search, hash } = useLocation()
  const lastWorkspace = useRef(session.workspaceKey)

  useLayoutEffect(() => {
    // On the first run after a change the path still belongs to the previous workspace, so it must
    // not be recorded for the new one.
    if (session.workspaceKey !== lastWorkspace.current) {
      lastWorkspace.current = session.workspaceKey
      if (pathname.startsWith(`${AppRoutes.memory}/`)) redirect(AppRoutes.memory)
    } else if (rememberedPages.includes(pathname) || collectionIdFromPath(pathname) !== null)
      session.rememberDestination(pathname + search + hash)
  }, [session, redirect, pathname, search, hash])
  return null
}
