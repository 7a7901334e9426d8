import { Button } from '../../shell/elements/Button.tsx'
import { FullPage } from '../../shell/elements/FullPage.tsx'
import { useConversations } from '../ConversationController.ts'

/** Every conversation there is, in place of the open one. */
export function AllConversationsSurface() {
  const { library } = useConversations()
  return (
    <FullPage
      title="All conversations"
      controls={<Button onClick={() => library.browse(false)}>Back to conversation</Button>}
    >
      {null}
    </FullPage>
  )
}
