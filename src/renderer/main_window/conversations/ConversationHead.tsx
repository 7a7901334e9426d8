/*
 * Draws the bar above a conversation: a button that toggles the navigation rail, the title, and a
 * notice on the runtime of the chosen provider. It keeps no state itself; the provider and title
 * are read from the controller's stores and the rail state from its context, so a change there
 * redraws it.
 */
import { PanelLeft } from 'lucide-react'
import { RuntimeStatusNotice } from '../shell/ai/connection/RuntimeStatusNotice.tsx'
import { useRuntimeStatus } from '../shell/ai/connection/useRuntimeStatus.ts'
import { IconButton } from '../shell/elements/IconButton.tsx'
import { useContextNavigation } from '../shell/state/NavRailContext.ts'
import { useConversations } from './ConversationController.ts'
import styles from './ConversationHead.module.css'

interface Props {
  /** The window shows this page. */
  active: boolean
}

export function ConversationHead({ active }: Props) {
  const { aiChoice } = useConversations()
  const providerId = aiChoice.use((state) => state.profile.providerId)
  const status = useRuntimeStatus(providerId, active)
  const title = useTitle()
  const rail = useContextNavigation()
  return (
    <header className={styles.head}>
      <IconButton
        label={`${rail.open ? 'Collapse' : 'Show'} conversation navigation`}
        className={styles.navigation}
        icon={<PanelLeft size={18} strokeWidth={1.75} />}
        onClick={() => rail.setOpen(!rail.open)}
      />
      <h1>{title}</h1>
      <RuntimeStatusNotice status={status} />
    </header>
  )
}

function useTitle() {
  const { transcript, library } = useConversations()
  // Without a selector this subscribes to the whole transcript state, so the head renders on each
  // change of it.
  const { conversationId, stage, page } = transcript.use()
  const scope = library.use((state) => state.scope)
  // Until the conversation is read, the library knows it.
  const listed = library.use(({ recent }) =>
    recent.find((conversation) => conversation.conversationId === conversationId),
  )
  // The summary of the loaded page wins over the library's entry. With neither, an open stage in
  // the active scope reads "New conversation", while a stage of "opening" reads "Current
  // conversation".
  const known = page?.summary ?? listed
  if (known) return known.title
  return stage === 'open' && scope === 'active' ? 'New conversation' : 'Current conversation'
}
