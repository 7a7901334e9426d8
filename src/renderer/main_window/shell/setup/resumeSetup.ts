import { BridgeClient } from '../client/BridgeClient.ts'
import { AppRoutes } from '../state/AppRoutes.ts'
import { setSetupJourney } from '../state/setupJourney.ts'

/**
 * Takes the set-up up again, and answers where it goes on.
 * @param from On Today, a review that has begun shows over the page.
 */
export async function resumeSetup(from: 'today' | 'elsewhere') {
  const journey = await BridgeClient.resumeSetup()
  setSetupJourney(journey)
  return from === 'today' && journey.initialAnchor ? AppRoutes.today : AppRoutes.setup
}
