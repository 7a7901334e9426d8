import { isSetupJourneyOpen } from '../../../../shared/records/setupJourney.ts'
import { useSetupJourney } from '../state/setupJourney.ts'
import { SetupReviewControls } from './review/SetupReviewControls.tsx'
import { SetupReminder } from './SetupReminder.tsx'

/** What Today tells of the set-up, above its panels. */
export function TodaySetupStatus() {
  const journey = useSetupJourney()
  // The dialog over the page tells all of it.
  if (!journey || isSetupJourneyOpen(journey)) return null
  return (
    <>
      <SetupReminder journey={journey} />
      <SetupReviewControls journey={journey} compact />
    </>
  )
}
