/*
 * Shows a line on Today with one button to resume the set-up and one to dismiss the reminder. The
 * journey comes in as a prop, but a dismissal writes the bridge's answer to the shared store, so
 * it gets back here through the parent that reads that store. Resuming navigates to whatever path
 * `resumeSetup` returns.
 */
import { Milestone } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { SetupJourney } from '../../../../shared/records/setupJourney.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { stepErrorMessage } from '../client/bridgeErrors.ts'
import { Button } from '../elements/Button.tsx'
import { Notice } from '../elements/Notice.tsx'
import { setSetupJourney } from '../state/setupJourney.ts'
import { useAction } from '../state/useAction.ts'
import { resumeSetup } from './resumeSetup.ts'
import styles from './SetupReminder.module.css'

/** Leads whoever has put the set-up aside back to it, until they no longer want to hear of it. */
export function SetupReminder({ journey }: { journey: SetupJourney }) {
  const navigate = useNavigate()
  // One action at a time: either one disables both buttons, and only the dismissal changes its
  // label meanwhile.
  const { run, running, failure } = useAction<'resume' | 'dismiss'>()
  const { initialAnchor, existingWorkspace, lifecycle, todayReminderDismissedAt } = journey
  // An existing workspace without an `initialAnchor` needs no reminder, even if its lifecycle is
  // not 'completed'. With an anchor, only 'completed' settles it.
  const isSettled = lifecycle === 'completed' || (existingWorkspace && !initialAnchor)
  // Must stay below the hooks, which React needs in the same order at each drawing.
  if (todayReminderDismissedAt || isSettled) return null
  return (
    <section className={styles.reminder} aria-label="Setup reminder">
      <Milestone size={18} strokeWidth={1.75} aria-hidden />
      <p>{initialAnchor ? 'Your setup is saved.' : 'Connect your work when you’re ready.'}</p>
      <Button
        small
        kind="quiet"
        disabled={running !== null}
        onClick={() =>
          run(
            'dismiss',
            async () => setSetupJourney(await BridgeClient.dismissSetupReminder()),
            stepErrorMessage,
          )
        }
      >
        {running === 'dismiss' ? 'Dismissing…' : 'Dismiss from Today'}
      </Button>
      <Button
        small
        disabled={running !== null}
        onClick={() =>
          run('resume', async () => navigate(await resumeSetup('today')), stepErrorMessage)
        }
      >
        {initialAnchor ? 'Resume setup' : 'Connect your work'}
      </Button>
      {failure && <Notice tone="danger">{failure}</Notice>}
    </section>
  )
}
