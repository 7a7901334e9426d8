/*
 * Draws the rail's short list from the library's `recent` rows, with the controls that start,
 * filter, browse and empty above and below it. Everything shown comes from the library store, and
 * the buttons call the library or the controller, whose changes come back through that store.
 * Failed actions and failed reads have separate notices: the first can be dismissed, the second
 * can be tried again.
 */
import { SquarePen } from 'lucide-react'
import { useNavigate } from 'react-router'
import { Button } from '../../shell/elements/Button.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { composerErrand } from '../../shell/state/ConversationErrand.ts'
import { useConversations } from '../ConversationController.ts'
import { ConversationFilterMenu } from './ConversationFilterMenu.tsx'
import styles from './ConversationLibrarySidebar.module.css'
import { ConversationList } from './ConversationList.tsx'
import { ConversationRow } from './ConversationRow.tsx'
import { ConversationViewNotice } from './ConversationViewNotice.tsx'
import { EmptyTrashButton } from './EmptyTrashButton.tsx'
import { isFiltered } from './Library.ts'

/**
 * In pixels. A single number makes the headings as high as the conversations.
 */
const rowHeight = 32

/** The library as the rail shows it, beside every page. */
export function ConversationLibrarySidebar() {
  const controller = useConversations()
  const { library } = controller
  // Without a selector this subscribes to the whole state, so the rail renders again on any change
  // in the library, also one to a field that it does not read.
  const { scope, recent, failure, readFailure } = library.use()
  const hasFilter = library.use(isFiltered)
  const navigate = useNavigate()
  // A filter is named before the scope: the trash may well hold conversations that the filter
  // hides, and "Trash is empty" would then be wrong. After a failed read neither text is shown,
  // since no rows then doesn't mean that there are none.
  const emptyText = hasFilter
    ? 'No conversations match these filters'
    : { active: '', archived: 'Archive is empty', trash: 'Trash is empty' }[scope]

  return (
    <section className={styles.library} aria-label="Conversation navigation">
      <header className={styles.head}>
        <h2>Conversations</h2>
        <IconButton
          small
          label="New conversation"
          icon={<SquarePen size={16} strokeWidth={1.75} />}
          onClick={() => {
            // The errand travels as the state of the history entry, so it reaches the page without
            // being part of the address.
            controller.startNew()
            navigate(AppRoutes.conversations, { state: composerErrand() })
          }}
        />
        <ConversationFilterMenu isInRail />
      </header>
      <ConversationViewNotice />
      {failure && (
        <Failure action="Dismiss" onAction={() => library.dismissFailure()}>
          {failure}
        </Failure>
      )}
      {readFailure && (
        <Failure
          title="Conversation history unavailable"
          action="Try again"
          onAction={() => library.reload()}
        >
          {readFailure}
        </Failure>
      )}
      <div className={styles.list}>
        {recent.length > 0 ? (
          <ConversationList
            label="Conversations"
            Heading="h3"
            conversations={recent}
            rowHeight={rowHeight}
            renderRow={(conversation) => <ConversationRow conversation={conversation} />}
          />
        ) : (
          !readFailure && emptyText && <p className={styles.empty}>{emptyText}</p>
        )}
      </div>
      <footer className={styles.foot}>
        <Button
          kind="quiet"
          small
          onClick={() => {
            // The flag is set before the route changes, so the page of conversations finds it when
            // it first renders. It also starts loading the full list.
            library.browse()
            navigate(AppRoutes.conversations)
          }}
        >
          View all conversations
        </Button>
        {scope === 'trash' && <EmptyTrashButton />}
      </footer>
    </section>
  )
}

interface FailureProps {
  title?: string
  action: string
  onAction: () => void
  children: string
}

/** The rail is too narrow for the usual notice. */
function Failure({ title, action, onAction, children }: FailureProps) {
  // The alert role has screen readers announce the text when the notice appears, without moving
  // the focus to it.
  return (
    <div role="alert" className={styles.failure}>
      {title && <strong>{title}</strong>}
      <p>{children}</p>
      <Button small onClick={onAction}>
        {action}
      </Button>
    </div>
  )
}
