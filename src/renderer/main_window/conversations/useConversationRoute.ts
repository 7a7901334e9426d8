/*
 * Keeps the conversation named in the query and the one open in the transcript in step, in both
 * directions. A navigation opens the named conversation and hands the errand in its location state
 * to the controller; a new id in the transcript's state redirects the path. That redirect happens
 * only when the ids differ, so the two don't keep answering each other.
 */
import { useEffect, useEffectEvent } from 'react'
import { useLocation } from 'react-router'
import { AppRoutes } from '../shell/state/AppRoutes.ts'
import type { ConversationErrand } from '../shell/state/ConversationErrand.ts'
import { useRedirect } from '../shell/state/useRedirect.ts'
import type { ConversationController } from './ConversationController.ts'
import { conversationPath } from './conversationPath.ts'

/** Shows the conversation that the window's path names, and lets the path name the one shown. */
export function useConversationRoute(controller: ConversationController, oldLocation: string) {
  const { transcript } = controller
  const location = useLocation()
  const redirect = useRedirect()
  const isHere = location.pathname === AppRoutes.conversations
  const named = new URLSearchParams(location.search).get('conversation')

  const arrive = useEffectEvent(() => {
    if (!isHere) return
    // An arrival at the old location opens nothing and takes no errand; it goes on to the bare
    // path.
    if (location.key === oldLocation) {
      redirect(AppRoutes.conversations)
      return
    }
    const errand: ConversationErrand | null = location.state
    const { conversationId, stage } = transcript.use.getState()
    const search = errand?.conversationSearch
    // A search match is opened even in the conversation already shown, because its target may be
    // another one. Without a match, the same conversation is opened again only after it failed.
    if (named && search?.conversationId === named) void transcript.open(named, search.target)
    else if (named && (named !== conversationId || stage === 'failed')) void transcript.open(named)
    if (!errand) return
    controller.take(errand)
    // Going back, or a window that is drawn anew, must not bring the errand again.
    redirect(location.pathname + location.search)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: each navigation is an arrival.
  useEffect(arrive, [location])

  const nameShown = useEffectEvent((conversationId: string | null) => {
    if (isHere && conversationId !== named) redirect(pathOf(conversationId))
  })
  // The effect event reads the path of the latest render, so the subscription can outlast
  // navigations and depend on the transcript alone. The returned unsubscribe function is the
  // effect's cleanup.
  useEffect(
    () =>
      transcript.use.subscribe((now, before) => {
        if (now.conversationId !== before.conversationId) nameShown(now.conversationId)
      }),
    [transcript],
  )
}

const pathOf = (conversationId: string | null) =>
  conversationId === null ? AppRoutes.conversations : conversationPath(conversationId)
