import { useLocation } from 'react-router'
import { isSetupJourneyOpen } from '../../../../shared/records/setupJourney.ts'
import { useSetupJourney } from '../state/setupJourney.ts'
import { SetupReviewControls } from './review/SetupReviewControls.tsx'
import { SetupReminder } from './SetupReminder.tsx'
import { startsPreparation } from './startPreparationUrl.ts'

/** What Today tells of the set-up, above its panels. */
export function TodaySetupStatus() {
  const journey = useSetupJourney()
  const { search } = useLocation()
  // The dialog over the page tells all of it.
  const isPreparing = startsPreparation(new URLSearchParams(search))
  if (!journey || isPreparing || isSetupJourneyOpen(journey)) return null
  return (
    <>
      <SetupReminder journey={journey} />
      <SetupReviewControls journey={journey} compact />
    </>
  )
}
