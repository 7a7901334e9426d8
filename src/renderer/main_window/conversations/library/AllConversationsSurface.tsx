/*
 * Fills the page with the conversations of one scope and lets the user search, filter, tick and
 * move them. The list, the selection and the failures live in `library`, which comes from
 * `useConversations`; the controls call its methods and the parts render again from its state.
 * Rows tick themselves into the selection, the bar above acts on it, and a marker at the end asks
 * for more while a cursor is left.
 */
import { ArrowLeft, Download, MessagesSquare } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { useNavigate } from 'react-router'
import type { ConversationSummary } from '../../../../shared/records/conversations.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Checkbox } from '../../shell/elements/Checkbox.tsx'
import { EmptyState } from '../../shell/elements/EmptyState.tsx'
import { FullPage } from '../../shell/elements/FullPage.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { SearchField } from '../../shell/elements/SearchField.tsx'
import { SegmentedControl } from '../../shell/elements/SegmentedControl.tsx'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'
import { findActiveRunForConversation } from '../../shell/state/activeConversationRuns.ts'
import { useAction } from '../../shell/state/useAction.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { useConversations } from '../ConversationController.ts'
import { ConversationExportButton } from '../export/ConversationExportButton.tsx'
import styles from './AllConversationsSurface.module.css'
import { ConversationFilterMenu } from './ConversationFilterMenu.tsx'
import { ConversationList } from './ConversationList.tsx'
import { ConversationRow } from './ConversationRow.tsx'
import { EmptyTrashButton } from './EmptyTrashButton.tsx'
import { scopes } from './scopes.ts'

/**
 * Rows come in two kinds, told apart by the `heading` key. A heading with three conversations
 * takes 44 + 3 × 60 = 224.
 */
const rowHeight = (row: object) => ('heading' in row ? 44 : 60)

/** Every conversation there is, in place of the open one. */
export function AllConversationsSurface() {
  const { library } = useConversations()
  // `failure` and `readFailure` are shown apart: the first can be dismissed, while the second has
  // no close button and also suppresses the empty state, since an unread library isn't known to be
  // empty.
  const { scope, search, all, isLoading, failure, readFailure } = library.use()
  const navigate = useNavigate()
  // `MoreConversations` has the cursor as its key, so each new cursor mounts it afresh with a new
  // observer. An observer reports a place once at the start and then only when its state changes.
  // Without the key, a short page that leaves the marker in sight would bring no further report,
  // and loading would stop there.
  return (
    <FullPage
      className={styles.page}
      title={
        <div className={styles.title}>
          <IconButton
            label="Back to conversation"
            icon={<ArrowLeft size={18} strokeWidth={1.75} />}
            onClick={() => library.stopBrowsing()}
          />
          <h1>All conversations</h1>
          <span role="status">{all.total.toLocaleString()} total</span>
        </div>
      }
      controls={
        <>
          <SearchField
            className={styles.search}
            label="Search all conversations"
            placeholder="Search titles and messages"
            maxLength={120}
            value={search}
            onChange={(text) => library.search(text)}
          />
          <ConversationFilterMenu />
          <Button
            icon={<Download size={16} aria-hidden />}
            onClick={() => navigate(AppRoutes.conversationImport)}
          >
            Import
          </Button>
          <ConversationExportButton label="Export" />
        </>
      }
    >
      <div className={styles.content}>
        <div className={styles.bar}>
          <SegmentedControl
            label="Conversation scope"
            options={scopes}
            value={scope}
            // What isn't found in one of them is looked for in the next.
            onChange={(next) => library.show(next, search)}
          />
          <Selection />
        </div>
        {failure && (
          <Notice tone="danger" onClose={() => library.dismissFailure()}>
            {failure}
          </Notice>
        )}
        {readFailure && (
          <Notice tone="danger" title="Conversation library unavailable">
            {readFailure}
          </Notice>
        )}
        {all.items.length > 0 && (
          <ConversationList
            label="All conversations"
            Heading="h2"
            className={styles.list}
            conversations={all.items}
            rowHeight={rowHeight}
            renderRow={(conversation) => <SelectableRow conversation={conversation} />}
          />
        )}
        {all.items.length === 0 && !isLoading && !readFailure && (
          <EmptyState
            icon={<MessagesSquare size={24} strokeWidth={1.5} />}
            title={search ? 'No matching conversations' : 'No conversations'}
          />
        )}
        {all.nextCursor && <MoreConversations key={all.nextCursor} />}
      </div>
    </FullPage>
  )
}

/** What can be done with all that are chosen. */
function Selection() {
  const { library } = useConversations()
  // This reads the whole library state, so the bar follows both the scope and each tick.
  const { scope, selection } = library.use()
  const { run, running } = useAction()
  // With nothing selected the bar is empty, except in the trash, where emptying it is offered
  // instead.
  if (selection.size === 0) return scope === 'trash' && <EmptyTrashButton />
  // The scope decides the direction: conversations in `active` are archived, and those of any
  // other scope are restored. The button's label makes the same distinction, so the two must
  // change together.
  const move = () =>
    run('move', () =>
      library.moveSelection((conversationId) =>
        scope === 'active'
          ? BridgeClient.archiveConversation(conversationId, true)
          : BridgeClient.restoreConversation(conversationId),
      ),
    )
  // Only the move button shows that an action is running; `Clear` goes straight to the library.
  return (
    <div className={styles.selection}>
      <span role="status">{selection.size.toLocaleString()} selected</span>
      <Button small busy={running !== null} onClick={move}>
        {scope === 'active' ? 'Archive' : 'Restore'}
      </Button>
      <Button kind="quiet" small onClick={() => library.clearSelection()}>
        Clear
      </Button>
    </div>
  )
}

function SelectableRow({ conversation }: { conversation: ConversationSummary }) {
  const { conversationId, title, searchMatch, updatedAt } = conversation
  const { library } = useConversations()
  // The selector answers with a boolean, so ticking one row doesn't render all the others again.
  const isSelected = library.use(({ selection }) => selection.has(conversationId))
  // A conversation with an active run can't be ticked or unticked, which keeps the user from
  // choosing it for a move while it runs. This selector also yields a boolean, so a row follows
  // its own runs and not every change in the store.
  const isRunning = useAppStore(
    (store) => findActiveRunForConversation(store.activeConversationRuns, conversationId) !== null,
  )
  const format = useTimeFormat()
  // A hit inside a message shows its excerpt, because the title alone wouldn't explain why the row
  // was found. A hit in the title, or no search at all, leaves the time of the last update.
  return (
    <>
      <Checkbox
        label={<span className="visuallyHidden">Select {title}</span>}
        checked={isSelected}
        disabled={isRunning}
        onChange={(event) => library.select(conversationId, event.target.checked)}
      />
      <ConversationRow
        conversation={conversation}
        detail={
          searchMatch?.field === 'message' ? searchMatch.excerpt : format(updatedAt, 'dateTime')
        }
      />
    </>
  )
}

/** Reads on as soon as its place is near. */
function MoreConversations() {
  const { library } = useConversations()
  const place = useRef<HTMLParagraphElement>(null)
  // Runs again only if `library` changes or the component is mounted anew through its key.
  useEffect(() => {
    // The scroll margin widens the area that counts as visible by 480 pixels, so the next page is
    // asked for before the user reaches the end.
    const near = new IntersectionObserver(
      ([entry]) => {
        // The observer also reports right after it starts and when the marker leaves the area, so
        // loading depends on this check.
        if (entry!.isIntersecting) void library.loadMore()
      },
      { scrollMargin: '480px' },
    )
    // The paragraph is rendered unconditionally, so the ref is set by the time the effect runs.
    near.observe(place.current!)
    // Without this, the observer of an earlier cursor would live on beside the new one.
    return () => near.disconnect()
  }, [library])
  return (
    <p ref={place} role="status" className={styles.more}>
      Loading more conversations…
    </p>
  )
}
