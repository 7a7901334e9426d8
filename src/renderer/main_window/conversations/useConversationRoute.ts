import { useEffect } from 'react'
import { useLocation } from 'react-router'
import { AppRoutes } from '../shell/state/AppRoutes.ts'
import type { ConversationController } from './ConversationController.ts'

/** Shows the conversation that the window's path names. */
export function useConversationRoute({ transcript }: ConversationController) {
  const { pathname, search } = useLocation()
  useEffect(() => {
    if (pathname !== AppRoutes.conversations) return
    const named = new URLSearchParams(search).get('conversation')
    if (named && named !== transcript.use.getState().conversationId) void transcript.open(named)
  }, [transcript, pathname, search])
}
