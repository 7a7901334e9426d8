/*
 * Draws the set-up step in which the user gets an AI working and then picks what the first review
 * reads. `SetupPage` waits for the shared journey and hands it down; the screen then gathers the
 * state of the AI, the accounts and the sources from one hook each and passes it to the sections.
 * Until the AI counts as connected, its section stands alone. Leaving and changing the history
 * window go through the bridge, whose answer replaces the shared journey and so draws the page
 * again.
 */
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type {
  SetupHistoryWindow,
  SetupJourney,
} from '../../../../../shared/records/setupJourney.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { stepErrorMessage } from '../../client/bridgeErrors.ts'
import { Button } from '../../elements/Button.tsx'
import { LoadingPanel } from '../../elements/LoadingPanel.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { showWhole } from '../../elements/showWhole.ts'
import { countLabel } from '../../helpers/countLabel.ts'
import { AppRoutes } from '../../state/AppRoutes.ts'
import { setSetupJourney, useSetupJourney } from '../../state/setupJourney.ts'
import { useAction } from '../../state/useAction.ts'
import { SetupFrame } from '../SetupFrame.tsx'
import { startPreparationUrl } from '../startPreparationUrl.ts'
import { useSetupSources } from '../useSetupSources.ts'
import { ProviderAllowanceBar } from './ProviderAllowanceBar.tsx'
import { SetupAccountsSection } from './SetupAccountsSection.tsx'
import { SetupAiSection } from './SetupAiSection.tsx'
import { SetupMaterialSection } from './SetupMaterialSection.tsx'
import styles from './SetupSourcesScreen.module.css'
import { StartChoice } from './StartChoice.tsx'
import { type SetupAccounts, useSetupAccounts } from './useSetupAccounts.ts'
import { useSetupAi } from './useSetupAi.ts'

/** The page at `/setup`. */
export function SetupPage() {
  const journey = useSetupJourney()
  return journey ? (
    <SetupSourcesScreen journey={journey} />
  ) : (
    <LoadingPanel>Opening Setup…</LoadingPanel>
  )
}

/** The second step of the set-up: an AI that works, and what the first review reads. */
export function SetupSourcesScreen({ journey }: { journey: SetupJourney }) {
  const navigate = useNavigate()
  const { initialAnchor, existingWorkspace, historyWindowDays } = journey
  // True only while the journey has neither an anchor nor an existing workspace. It narrows the
  // accounts to those of the connected provider, and keeps the footer hidden until an AI is
  // connected.
  const isFirstRun = !initialAnchor && !existingWorkspace
  const ai = useSetupAi()
  const { connectedId } = ai
  const accounts = useSetupAccounts(connectedId, isFirstRun)
  const { sources, failure: sourcesFailure, take } = useSetupSources()
  const { run, running, failure } = useAction<'leave' | 'window'>()
  const [isStarting, setStarting] = useState(false)
  // One notice serves three places, and the first failure in this order wins. Failures of the
  // accounts are not among them; they travel to the accounts section inside `accounts`.
  const error = failure ?? ai.failure ?? sourcesFailure
  // A save in any of these places blocks both footer buttons, so that nobody leaves or starts
  // while a choice is still being stored.
  const isSaving = running !== null || ai.isSaving || accounts.isSaving

  const leave = () =>
    run(
      'leave',
      async () => {
        // Stored before the navigation, because `useSetupRoutes` dismisses the set-up when its
        // page is left, unless the journey it then holds has a `dismissedAt`.
        setSetupJourney(await BridgeClient.dismissSetup())
        navigate(AppRoutes.today)
      },
      stepErrorMessage,
    )
  const chooseWindow = (days: SetupHistoryWindow) =>
    run(
      'window',
      async () => setSetupJourney(await BridgeClient.updateSetupHistoryWindow(days)),
      stepErrorMessage,
    )
  const start = () => {
    setStarting(true)
    // The chosen ids travel in the navigation state, while the address carries the start mark.
    // That mark also keeps `useSetupRoutes` from taking this departure for a dismissal.
    const included = accounts.accounts?.filter((account) => account.included) ?? []
    navigate(startPreparationUrl, {
      state: { selectedExternalAccountIds: included.map((account) => account.externalAccountId) },
    })
  }

  return (
    <SetupFrame
      step={1}
      footer={
        (connectedId || !isFirstRun) && (
          <>
            <p className={styles.count}>{countsText(accounts, sources.length)}</p>
            <Button kind="quiet" disabled={isSaving || isStarting} onClick={leave}>
              Save and leave
            </Button>
            {connectedId && (
              <Button
                kind="primary"
                busy={isStarting}
                disabled={isSaving || isStarting || !accounts.accounts || accounts.isLoading}
                onClick={start}
              >
                {startLabel(isStarting, isSaving, initialAnchor !== null)}
              </Button>
            )}
          </>
        )
      }
    >
      <h1>{connectedId ? 'Connect your work.' : 'Connect your AI.'}</h1>
      {error && (
        <div ref={showWhole}>
          <Notice tone="danger">{error}</Notice>
        </div>
      )}
      <SetupAiSection ai={ai} isFirstRun={isFirstRun} />
      {connectedId && (
        <>
          <SetupAccountsSection providerId={connectedId} accounts={accounts} />
          <SetupMaterialSection sources={sources} onSources={take} />
          <section className={styles.usage} aria-label="Initial review usage">
            <StartChoice
              days={historyWindowDays}
              disabled={running === 'window' || isStarting}
              onChoose={chooseWindow}
            />
            <ProviderAllowanceBar providerId={connectedId} />
          </section>
        </>
      )}
    </SetupFrame>
  )
}

/**
 * Counts mailboxes, not single accounts: one with two included accounts adds 1, and one with none
 * adds 0. Unknown mailboxes leave their part out, whereas a known count of zero is still shown;
 * zero sources are not.
 */
function countsText({ mailboxes }: SetupAccounts, sourceCount: number) {
  const included = mailboxes?.filter((accounts) => accounts.some((account) => account.included))
  return [
    included && `${countLabel(included.length, 'account')} selected`,
    sourceCount > 0 && countLabel(sourceCount, 'selected source'),
  ]
    .filter(Boolean)
    .join(' · ')
}

/**
 * The order matters: starting wins over saving, and both win over the resting label, which depends
 * on whether the journey already has an anchor.
 */
function startLabel(isStarting: boolean, isSaving: boolean, hasStarted: boolean) {
  if (isStarting) return 'Getting started…'
  if (isSaving) return 'Saving…'
  return hasStarted ? 'Update sources' : 'Get started'
}
