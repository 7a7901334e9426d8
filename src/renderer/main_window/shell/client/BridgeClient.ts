import { applicationRequests } from './applicationRequests.ts'
import { conversationRequests } from './conversationRequests.ts'
import { routineRequests } from './routineRequests.ts'
import { setupRequests } from './setupRequests.ts'
import { subscriptions } from './subscriptions.ts'
import { todayRequests } from './todayRequests.ts'
import { workspaceRequests } from './workspaceRequests.ts'

/**
 * What the screens ask of the application; feedback, announcements and diagnostics ask `window.tav`
 * themselves. A failed request rejects; `bridgeErrors.ts` reads what went wrong out of it.
 */
export const BridgeClient = {
  ...applicationRequests,
  ...workspaceRequests,
  ...setupRequests,
  ...routineRequests,
  ...todayRequests,
  ...conversationRequests,
  ...subscriptions,
}
