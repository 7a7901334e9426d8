/*
 * Hosts the conversations of one workspace at a time. The outer component keeps what must outlive
 * a change of workspace, namely the written message and the key of the location shown at that
 * moment. The inner one is keyed by workspace, so it mounts anew with its own controller, which it
 * shares through context and follows while mounted. That controller's stores then decide which
 * panes show: browsing takes the place of conversation and preview, and an expanded preview hides
 * the conversation.
 */
import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { useLocation } from 'react-router'
import { useAppStore } from '../shell/state/AppStore.ts'
import { useContextNavigation } from '../shell/state/NavRailContext.ts'
import { ConversationContext, ConversationController } from './ConversationController.ts'
import { ConversationHead } from './ConversationHead.tsx'
import styles from './ConversationsPage.module.css'
import { ConversationComposer } from './composer/ConversationComposer.tsx'
import { WrittenMessage } from './composer/WrittenMessage.ts'
import { AllConversationsSurface } from './library/AllConversationsSurface.tsx'
import { ConversationLibrarySidebar } from './library/ConversationLibrarySidebar.tsx'
import { PreviewPane } from './preview/PreviewPane.tsx'
import { ConversationTranscript } from './transcript/ConversationTranscript.tsx'
import { useConversationRoute } from './useConversationRoute.ts'

interface Props {
  /** The window shows this page. It keeps its state, and its library in the rail, behind others. */
  active: boolean
}

/** Where the user talks with the assistant, and finds what was said. */
export function ConversationsPage({ active }: Props) {
  const workspace = useAppStore((store) => store.manifest?.workspaceId)
  // Held above the keyed child, so a half-written message survives when that child is thrown away
  // for another workspace.
  const [message] = useState(() => new WrittenMessage())
  const { key: location } = useLocation()
  const [arrival, setArrival] = useState({ workspace, oldLocation: '' })
  // Setting state while rendering makes React render again before it goes on to the children, so
  // they don't see the new workspace with the old location key. The comparison ends the loop, as
  // the second pass finds both equal.
  if (arrival.workspace !== workspace) setArrival({ workspace, oldLocation: location })
  return (
    <WorkspaceConversations
      key={workspace}
      message={message}
      active={active}
      oldLocation={arrival.oldLocation}
    />
  )
}

interface WorkspaceProps extends Props {
  message: WrittenMessage
  /** The key of a location that belongs to the workspace before. */
  oldLocation: string
}

function WorkspaceConversations({ message, active, oldLocation }: WorkspaceProps) {
  // The initializer runs once per mount, and the key on this component turns a new workspace into
  // a new mount. No controller is therefore shared between two workspaces.
  const [controller] = useState(() => new ConversationController(message))
  const { library, preview } = controller
  const isBrowsing = library.use((state) => state.isBrowsing)
  const hasPreview = preview.use((state) => state.reference !== null)
  // Covering only hides the conversation; it stays mounted, so the local state of its components
  // is kept.
  const isCovered = preview.use((state) => state.isExpanded)
  // The sidebar goes through a portal into the rail, outside the inert element, so it stays usable
  // while another page is in front. It still receives the controller, since context follows the
  // React tree and not the DOM.
  const rail = useContextNavigation()
  useConversationRoute(controller, oldLocation)
  // Whatever follow returns becomes the effect's cleanup, so following ends with the unmount.
  useEffect(() => controller.follow(), [controller])

  return (
    <ConversationContext value={controller}>
      <div className={styles.page} inert={!active} data-fills-stage={active || undefined}>
        <div className={styles.conversation} hidden={isBrowsing || isCovered}>
          <ConversationHead active={active} />
          <ConversationTranscript active={active && !isBrowsing} />
          <ConversationComposer active={active && !isBrowsing} />
        </div>
        {isBrowsing && <AllConversationsSurface />}
        {hasPreview && !isBrowsing && <PreviewPane />}
      </div>
      {rail.open && rail.target && createPortal(<ConversationLibrarySidebar />, rail.target)}
    </ConversationContext>
  )
}
