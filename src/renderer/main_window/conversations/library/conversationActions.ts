/*
 * Builds the menu entries of a conversation from its state, binding each request to the library
 * method that fits it. Requests that leave the conversation in its scope go through `change`;
 * those that take it to another go through `move`, which also closes it if it is open.
 */
import type { ConversationSummary } from '../../../../shared/records/conversations.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import type { MenuEntry } from '../../shell/elements/Menu.tsx'
import type { Library } from './Library.ts'

interface Row {
  conversation: ConversationSummary
  /** It is being answered, and stays where it is until then. */
  isRunning: boolean
  onRename: () => void
}

/** What can be done with a conversation, by where it is. */
export function conversationActions(
  library: Library,
  { conversation, isRunning, onRename }: Row,
): MenuEntry[] {
  const { conversationId, unread, pinnedAt, archivedAt, trashedAt } = conversation
  // Returns a handler and sends nothing yet, so building the menu has no effect until an entry is
  // chosen.
  const change = (request: () => Promise<unknown>) => () =>
    void library.change(conversationId, request)
  const move = (request: () => Promise<unknown>) => () => void library.move(conversationId, request)

  const restore = {
    label: 'Restore',
    onChoose: move(() => BridgeClient.restoreConversation(conversationId)),
  }
  // In the trash, restoring is the only choice. This comes before the archive is considered, as a
  // conversation can have both dates.
  if (trashedAt) return [restore]
  // `unread` is passed on as the new read state: true for an unread conversation, which thereby
  // becomes read. An archived one gets Restore in place of Pin and Archive.
  return [
    { label: 'Rename', onChoose: onRename },
    {
      label: unread ? 'Mark as read' : 'Mark as unread',
      onChoose: change(() => BridgeClient.setConversationReadState(conversationId, unread)),
    },
    ...(archivedAt
      ? [restore]
      : [
          {
            label: pinnedAt ? 'Unpin' : 'Pin',
            onChoose: change(() => BridgeClient.pinConversation(conversationId, !pinnedAt)),
          },
          {
            label: 'Archive',
            disabled: isRunning,
            onChoose: move(() => BridgeClient.archiveConversation(conversationId, true)),
          },
        ]),
    {
      label: 'Move to trash',
      danger: true,
      disabled: isRunning,
      onChoose: move(() => BridgeClient.trashConversation(conversationId)),
    },
  ]
}
