import { useNavigate } from 'react-router'
import { useConversations } from '../ConversationController.ts'
import { conversationPath } from '../conversationPath.ts'

interface Props {
  /** The window shows the conversations page. */
  active: boolean
}

/** The library as the rail shows it, beside every page. */
export function ConversationLibrarySidebar({ active }: Props) {
  const { library } = useConversations()
  const recent = library.use((state) => state.recent)
  const navigate = useNavigate()
  return (
    <section aria-label="Conversation navigation">
      <ul>
        {recent.map(({ conversationId, title }) => (
          <li key={conversationId}>
            <button
              type="button"
              onClick={() => navigate(conversationPath(conversationId), { replace: active })}
            >
              {title}
            </button>
          </li>
        ))}
      </ul>
    </section>
  )
}
