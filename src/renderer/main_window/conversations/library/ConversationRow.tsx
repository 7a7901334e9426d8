/*
 * Shows a conversation as a button with a menu beside it, and swaps both for a text field while it
 * is being renamed. The open conversation comes from the transcript, the pending change from the
 * library and the run from the app store; the row itself only remembers whether it is being
 * renamed. Clicks navigate, while a new title goes through `library.change`, which also reloads
 * the lists.
 */
import { Ellipsis, Pin } from 'lucide-react'
import { type ReactNode, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useLocation, useNavigate } from 'react-router'
import type { ConversationSummary } from '../../../../shared/records/conversations.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { Menu } from '../../shell/elements/Menu.tsx'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'
import { findActiveRunForConversation } from '../../shell/state/activeConversationRuns.ts'
import type { ConversationErrand } from '../../shell/state/ConversationErrand.ts'
import { useConversations } from '../ConversationController.ts'
import { conversationPath } from '../conversationPath.ts'
import styles from './ConversationRow.module.css'
import { ConversationStatusMarker } from './ConversationStatusMarker.tsx'
import { conversationActions } from './conversationActions.ts'
import { isAwaitingInput } from './isAwaitingInput.ts'

interface Props {
  conversation: ConversationSummary
  /** A second line. */
  detail?: ReactNode
}

/** One conversation of a list: opened by a click, renamed by two. */
export function ConversationRow({ conversation, detail }: Props) {
  const { conversationId, title, unread, pinnedAt, searchMatch } = conversation
  const { transcript, library } = useConversations()
  const navigate = useNavigate()
  const isOpen = transcript.use((state) => state.conversationId === conversationId)
  // The page keeps its conversation while the user is on another one.
  const isShown = useLocation().pathname === AppRoutes.conversations && isOpen
  // The library changes one conversation at a time, so at most one id is marked as busy in this
  // way.
  const isChanging = library.use((state) => state.changing === conversationId)
  // Otherwise the rail has a heading for those that are pinned.
  const isUngrouped = library.use((state) => state.preferences.groupBy === 'none')
  // Selects the id and not the run, so the row does not render again when the run object is
  // replaced by another with the same id.
  const runId = useAppStore(
    (store) =>
      findActiveRunForConversation(store.activeConversationRuns, conversationId)?.runId ?? null,
  )
  const isRunning = runId !== null
  // A run that waits for the user still counts as running, for instance for the menu. The marker
  // below gets `isRunning` as false then, because it would otherwise show the progress and hide
  // the question.
  const isAsking = useAppStore(
    ({ runEvents }) => runId !== null && isAwaitingInput(runEvents, runId),
  )
  // Without a search match the target is null, and so is the state, which leaves the page with no
  // passage to show. Replacing the history entry keeps a walk through the list from filling the
  // history.
  const open = () => {
    const search = { conversationId, target: searchMatch?.target ?? null }
    // What was looked for is shown where it was said.
    const state: ConversationErrand | null = search.target && { conversationSearch: search }
    navigate(conversationPath(conversationId), { replace: true, state })
  }
  const [isRenaming, setRenaming] = useState(false)
  // The browser sends the clicks of a double click first, so the conversation is also opened
  // before its field appears.
  const rename = () => setRenaming(true)

  const button = useRef<HTMLButtonElement>(null)
  const endRenaming = (next: string) => {
    // Must be read before the field is gone. After Enter or Escape the field still has the focus,
    // and the button gets it back. After a blur the user has gone elsewhere, and the focus must
    // not be pulled back.
    const hadFocus = document.activeElement?.tagName === 'INPUT'
    // Renders at once, because the button is not in the document while the field is shown. With an
    // ordinary update the ref would still be null on the next line.
    flushSync(() => setRenaming(false))
    if (hadFocus) button.current?.focus()
    // The field hands over a trimmed title, so "Plan" typed as " Plan " is unchanged and sends
    // nothing. An empty field keeps the old title.
    if (next && next !== title)
      void library.change(conversationId, () =>
        BridgeClient.renameConversation(conversationId, next),
      )
  }

  // The hooks all stand above this return, since React needs them in the same number and order in
  // each render.
  if (isRenaming) return <TitleField title={title} onEnd={endRenaming} />
  return (
    <>
      <button
        ref={button}
        type="button"
        className={styles.row}
        aria-current={isShown || undefined}
        aria-busy={isChanging || undefined}
        data-unread={unread}
        onClick={open}
        onDoubleClick={rename}
      >
        <ConversationStatusMarker
          conversation={isAsking ? { ...conversation, attention: 'awaiting-input' } : conversation}
          isRunning={isRunning && !isAsking}
        />
        <span className={styles.text}>
          <strong title={title}>{title}</strong>
          {detail && <small>{detail}</small>}
        </span>
        {pinnedAt && (detail || isUngrouped) && <Pin size={14} role="img" aria-label="Pinned" />}
      </button>
      <Menu
        label={`Actions for ${title}`}
        items={conversationActions(library, { conversation, isRunning, onRename: rename })}
        renderButton={(button) => (
          <IconButton
            {...button}
            small
            className={styles.menu}
            label={`Actions for ${title}`}
            icon={<Ellipsis size={16} />}
          />
        )}
      />
    </>
  )
}

/** Leaving the field keeps the title, Escape the old one. */
function TitleField({ title, onEnd }: { title: string; onEnd: (title: string) => void }) {
  // A ref and not state, because a second call can come before React has rendered again.
  const hasEnded = useRef(false)
  const end = (next: string) => {
    // With the field, its focus goes too, which would end it again.
    if (hasEnded.current) return
    // Set before `onEnd`, which removes the field synchronously and may thereby cause a blur while
    // this call is still going on.
    hasEnded.current = true
    onEnd(next.trim())
  }
  return (
    <input
      type="text"
      className={styles.title}
      aria-label="Conversation title"
      maxLength={120}
      defaultValue={title}
      // biome-ignore lint/a11y/noAutofocus: the user has asked for it.
      autoFocus
      onFocus={(event) => event.target.select()}
      onBlur={(event) => end(event.target.value)}
      onKeyDown={(event) => {
        // The keys of the list mean something else here.
        event.stopPropagation()
        // During input with an IME, Enter and Escape belong to the composition: Enter accepts the
        // suggested characters and must not end the renaming.
        if (event.nativeEvent.isComposing) return
        if (event.key === 'Enter') end(event.currentTarget.value)
        if (event.key !== 'Escape') return
        event.preventDefault()
        // Hands back the title from before, whatever has been typed. `endRenaming` compares it
        // with the current one before it sends anything.
        end(title)
      }}
    />
  )
}
