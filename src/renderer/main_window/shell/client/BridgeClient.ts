import { applicationRequests } from './applicationRequests.ts'
import { conversationRequests } from './conversationRequests.ts'
import { routineRequests } from './routineRequests.ts'
import { setupRequests } from './setupRequests.ts'
import { subscriptions } from './subscriptions.ts'
import { supportRequests } from './supportRequests.ts'
import { todayRequests } from './todayRequests.ts'
import { workspaceRequests } from './workspaceRequests.ts'

/**
 * All that the screens ask of the application. A failed request rejects; `bridgeErrors.ts` reads what
 * went wrong out of it.
 */
export const BridgeClient = {
  ...applicationRequests,
  ...workspaceRequests,
  ...setupRequests,
  ...routineRequests,
  ...todayRequests,
  ...conversationRequests,
  ...supportRequests,
  ...subscriptions,
}
