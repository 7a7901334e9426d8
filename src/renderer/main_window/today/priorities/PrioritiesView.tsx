/*
 * Shows the priorities page from one reading of the working picture. It is read again when the
 * setup changes, when the refresh control has finished or when the user retries after a failure,
 * while a picture that the review hands back goes in through take. The body is the review, a
 * loading text, an empty state or, after a failure without a picture, nothing below the notice.
 */
import { Flag, MessageSquarePlus } from 'lucide-react'
import { useEffect } from 'react'
import { useNavigate } from 'react-router'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { EmptyState } from '../../shell/elements/EmptyState.tsx'
import { LoadingPanel } from '../../shell/elements/LoadingPanel.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { SetupReviewContainer } from '../../shell/setup/review/SetupReviewContainer.tsx'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'
import { composerErrand } from '../../shell/state/ConversationErrand.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import styles from './PrioritiesView.module.css'
import { WorkingPictureRefreshControl } from './WorkingPictureRefreshControl.tsx'

/** What matters most to the user now, drawn from all that Tavrin may read. */
export function PrioritiesView() {
  const navigate = useNavigate()
  const workspaceId = useAppStore(({ manifest }) => manifest?.workspaceId)
  const { value, failure, refresh, take } = useRefreshed(
    'working picture',
    BridgeClient.workingPicture,
  )
  useEffect(() => BridgeClient.onSetupChanged(refresh), [refresh])
  // The children get null both before the first answer and when there is no picture. The value
  // itself is still needed below, where undefined means loading and null means that nothing was
  // found.
  const picture = value ?? null
  // The errand travels in the router's state, not in the path, and is made at the press rather
  // than at each render.
  const discuss = () =>
    navigate(AppRoutes.conversations, {
      state: { ...composerErrand(), workingPictureConversation: true },
    })
  // A picture is looked for before a failure, so one that is already there stays usable under the
  // notice.
  return (
    <section
      // What is being edited belongs to one workspace.
      key={workspaceId}
      aria-labelledby="priorities"
      className={styles.page}
      data-keeps-width
    >
      <header className={styles.head}>
        <h1 id="priorities">Priorities</h1>
        <WorkingPictureRefreshControl
          picture={picture}
          onFinished={refresh}
          actions={
            <Button icon={<MessageSquarePlus size={16} aria-hidden />} onClick={discuss}>
              Discuss priorities
            </Button>
          }
        />
      </header>
      {failure && (
        <Notice tone="danger" onRetry={refresh}>
          {failure}
        </Notice>
      )}
      {picture ? (
        <SetupReviewContainer picture={picture} onPicture={take} />
      ) : failure ? null : value === undefined ? (
        <LoadingPanel>Loading priorities…</LoadingPanel>
      ) : (
        <EmptyState
          icon={<Flag size={24} strokeWidth={1.5} />}
          title="No priorities identified yet."
        />
      )}
    </section>
  )
}
