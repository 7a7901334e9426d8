/*
 * Offers a button that resumes the set-up over the bridge and goes back to its screen, as long as
 * the journey stands at `sources`.
 */
import { ArrowLeft } from 'lucide-react'
import { useNavigate } from 'react-router'
import { BridgeClient } from '../client/BridgeClient.ts'
import { Button } from '../elements/Button.tsx'
import { AppRoutes } from '../state/AppRoutes.ts'
import { setSetupJourney, useSetupJourney } from '../state/setupJourney.ts'
import { useAction } from '../state/useAction.ts'

/** For whoever came from the set-up's choice of sources. */
export function ReturnToSetup({ className }: { className?: string }) {
  const navigate = useNavigate()
  // Without a journey this compares undefined and gives false, so nothing is drawn.
  const isChoosingSources = useSetupJourney()?.currentStep === 'sources'
  const { run, running } = useAction()
  if (!isChoosingSources) return null
  const resume = () =>
    run('resume', async (signal) => {
      setSetupJourney(await BridgeClient.resumeSetup())
      // The journey is stored before the page changes, so the set-up screen starts from the
      // resumed one. After an abort it is still stored, but the user stays where they are.
      if (!signal.aborted) navigate(AppRoutes.setup)
    })
  return (
    <Button
      kind="quiet"
      icon={<ArrowLeft size={16} aria-hidden />}
      className={className}
      disabled={running !== null}
      onClick={resume}
    >
      Return to Setup
    </Button>
  )
}
