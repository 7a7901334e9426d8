/*
 * Picks one screen by the stage that `useStart` reports and draws nothing else beside it. The
 * effects stand above that choice, so they run from the first drawing on, whatever the stage. Only
 * the shell gets the session providers and the router, so the screens before it cannot use router
 * hooks.
 */
import { useEffect } from 'react'
import { BrowserRouter } from 'react-router'
import { TodaySessionProvider } from '../../today/session/TodaySession.tsx'
import { RuntimeUnavailableDialog } from '../ai/connection/RuntimeUnavailableDialog.tsx'
import { ProviderUsageProvider } from '../ai/usage/ProviderUsageProvider.tsx'
import { BridgeClient } from '../client/BridgeClient.ts'
import { MemorySessionProvider } from '../memory/MemorySession.tsx'
import { LegalReviewScreen } from '../setup/LegalReviewScreen.tsx'
import { OnboardingScreen } from '../setup/OnboardingScreen.tsx'
import { useAppStore } from '../state/AppStore.ts'
import { AppShell } from './AppShell.tsx'
import { BootScreen } from './BootScreen.tsx'
import { followWorkspace } from './followWorkspace.ts'
import { ignoreStrayPresses } from './ignoreStrayPresses.ts'
import { useAppearance } from './useAppearance.ts'
import { useStart } from './useStart.ts'

/** Decides what the window shows: its start, the screens before the first use, or the shell. */
export function AppRoot() {
  // `adopt` goes to the start alone; the remaining appearance controls are handed to the shell as
  // its props.
  const { adopt, ...appearance } = useAppearance()
  const start = useStart(adopt)
  const workspacePath = useAppStore((store) => store.workspacePath)
  // The function is itself the effect, so what it returns is taken by React as the clean-up. The
  // empty list keeps it from running again at each drawing.
  useEffect(followWorkspace, [])
  useEffect(ignoreStrayPresses, [])
  // The action is read from the store once, without a subscription, so arriving run events do not
  // draw this component again by way of it.
  useEffect(() => BridgeClient.onRunEvent(useAppStore.getState().appendRunEvent), [])

  switch (start.stage) {
    case 'booting':
      // A failed start stays in this stage, with the failure and the retry passed along.
      return <BootScreen failure={start.failure} onRetry={start.retry} />
    case 'onboarding':
      return (
        <OnboardingScreen
          legalAccepted={start.legalAccepted}
          isReturning={start.isReturning}
          missing={start.missing}
          onComplete={start.completeOnboarding}
        />
      )
    case 'legal-review':
      return (
        <LegalReviewScreen onAccept={start.acceptLegal} onQuit={BridgeClient.quitApplication} />
      )
    case 'shell':
      // Without a workspace the key is an empty string. The dialog stands outside the router and
      // therefore cannot navigate through its hooks.
      return (
        <MemorySessionProvider workspaceKey={workspacePath ?? ''}>
          <TodaySessionProvider workspaceKey={workspacePath ?? ''}>
            {/* A page that is drawn in slices shows later, and there is nothing to go on with meanwhile. */}
            <BrowserRouter useTransitions={false}>
              <ProviderUsageProvider>
                <AppShell {...appearance} />
              </ProviderUsageProvider>
            </BrowserRouter>
          </TodaySessionProvider>
          <RuntimeUnavailableDialog />
        </MemorySessionProvider>
      )
  }
}
