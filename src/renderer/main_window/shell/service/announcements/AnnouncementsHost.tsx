/*
 * Calls useAnnouncements once for the window and shares its inbox and show function through the
 * context. The dialog is rendered beside the children, inside a boundary of its own, so an error
 * while rendering it leaves the rest standing.
 */
import { type ReactNode, useMemo, useState } from 'react'
import { FailedDialog } from '../../elements/FailedDialog.tsx'
import { RenderBoundary } from '../../elements/RenderBoundary.tsx'
import { AnnouncementsContext } from './AnnouncementsContext.ts'
import { AnnouncementsDialog } from './AnnouncementsDialog.tsx'
import { useAnnouncements } from './useAnnouncements.ts'

/** Gives the whole window the one list of announcements, and shows it when asked. */
export function AnnouncementsHost({ children }: { children: ReactNode }) {
  const announcements = useAnnouncements()
  // Kept here so that the choice outlasts closing the dialog.
  const [showsDismissed, setShowsDismissed] = useState(false)
  const { inbox, show } = announcements
  // Without the memo, each render here would give every reader of the context a new object and
  // render it again.
  const context = useMemo(() => ({ inbox, show }), [inbox, show])
  return (
    <AnnouncementsContext value={context}>
      {children}
      {announcements.isOpen && (
        <RenderBoundary fallback={(retry) => <FailedDialog onRetry={retry} />}>
          <AnnouncementsDialog
            {...announcements}
            showsDismissed={showsDismissed}
            onShowsDismissedChange={setShowsDismissed}
          />
        </RenderBoundary>
      )}
    </AnnouncementsContext>
  )
}
