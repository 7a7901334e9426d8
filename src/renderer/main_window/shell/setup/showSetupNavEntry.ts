import type { SetupJourney } from '../../../../shared/records/setupJourney.ts'

/** Only whoever has never begun to learn needs the way to the set-up all the time. */
export function showSetupNavEntry({
  existingWorkspace,
  initialAnchor,
  acknowledgedAt,
  lifecycle,
}: SetupJourney) {
  return !existingWorkspace && !initialAnchor && !acknowledgedAt && lifecycle !== 'completed'
}
