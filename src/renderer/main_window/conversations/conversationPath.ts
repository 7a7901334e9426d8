import { AppRoutes } from '../shell/state/AppRoutes.ts'

/** Where the window shows a conversation. */
export const conversationPath = (conversationId: string) =>
  `${AppRoutes.conversations}?conversation=${encodeURIComponent(conversationId)}`
