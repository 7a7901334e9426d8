/*
 * Shows whether the default AI is connected, lets the user change it, and offers a way forward
 * while it is not. The connected id drives the layout: with it there is a confirmation, without it
 * a short status and a recovery card. The state and the actions come from the caller; only whether
 * the choice is unfolded is kept here.
 */
import { Check } from 'lucide-react'
import { useState } from 'react'
import { providerDisplayName } from '../../../../../shared/records/aiProviders.ts'
import { defaultRunProfile } from '../../../../../shared/records/runProfiles.ts'
import type { RuntimeDescriptor } from '../../../../../shared/records/runtimeStatus.ts'
import { BrowserSignInProgress } from '../../ai/connection/BrowserSignInProgress.tsx'
import {
  RuntimeRecoveryActions,
  RuntimeRemedyButton,
} from '../../ai/connection/RuntimeRecoveryActions.tsx'
import { runtimeHealthText } from '../../ai/connection/runtimeHealthText.ts'
import { ModelSettingsFields } from '../../ai/ModelSettingsFields.tsx'
import { Button } from '../../elements/Button.tsx'
import { PageLink } from '../../elements/PageLink.tsx'
import { AppRoutes } from '../../state/AppRoutes.ts'
import styles from './SetupSourcesScreen.module.css'
import type { SetupAi } from './useSetupAi.ts'

interface Props {
  ai: SetupAi
  isFirstRun: boolean
}

/** Which AI does the work, and what it still lacks. */
export function SetupAiSection({ ai, isFirstRun }: Props) {
  const { defaults, connectedId, isSaving, repair, choose } = ai
  const [isChanging, setChanging] = useState(false)
  // On the first run, or without a connection, the choice is always open. Otherwise it stays
  // folded until the user asks to change the AI, and only then is there a button to fold it again.
  const isChoiceShown = isFirstRun || !connectedId || isChanging
  return (
    <section className={styles.section} aria-label="Default AI configuration">
      <div className={styles.line}>
        <p role="status" data-connected={connectedId ? true : undefined}>
          {connectedId ? (
            <>
              <Check size={18} aria-hidden />
              {providerDisplayName(connectedId)} connected
            </>
          ) : (
            statusText(ai)
          )}
        </p>
        {connectedId && !isFirstRun && (
          <Button small aria-expanded={isChanging} onClick={() => setChanging(!isChanging)}>
            {isChanging ? 'Done' : 'Change AI'}
          </Button>
        )}
        <PageLink to={`${AppRoutes.settings}?section=communication`} className={styles.aside}>
          Customize communication in Settings
        </PageLink>
      </div>
      {isChoiceShown && (
        <ModelSettingsFields
          label="Default AI"
          providerLabel="AI provider"
          profile={defaults?.defaultProfile ?? defaultRunProfile('anthropic')}
          checkConnection={false}
          offerSwitchAll={!isFirstRun}
          disabled={!defaults || isSaving || repair.running === 'sign-in'}
          onChange={choose}
        />
      )}
      {!connectedId && <Recovery ai={ai} />}
    </section>
  )
}

/**
 * Rendered only while no AI is connected. A sign-in in progress comes first, so its progress and
 * cancel control replace the remedies that would start another step.
 */
function Recovery({ ai: { status, repair, failure, checkAgain } }: { ai: SetupAi }) {
  if (repair.running === 'sign-in' && status) {
    return (
      <div className={styles.card}>
        <BrowserSignInProgress providerId={status.providerId} onCancel={repair.expectNoSignIn} />
      </div>
    )
  }
  // Without a status there is nothing to explain yet. While the check is still running this draws
  // nothing, and after a failure it offers to check again.
  if (!status) {
    return (
      failure && (
        <div>
          <Button onClick={checkAgain}>Check again</Button>
        </div>
      )
    )
  }
  // From here the status is known but no connection is, so the text and the remedies are both
  // taken from the reported health.
  const { heading, message } = runtimeHealthText(status)
  return (
    <div className={styles.card}>
      <h2>{heading}</h2>
      <p>{message}</p>
      <div>
        <RuntimeRemedyButton status={status} repair={repair} />
      </div>
      <RuntimeRecoveryActions status={status} repair={repair} />
    </div>
  )
}

/**
 * A known status wins over a failure, so a failed later check does not hide what was learned
 * before. Without a status, the failure tells a check that went wrong from one still running.
 */
function statusText({ status, failure }: SetupAi) {
  if (status) return stateOf(status)
  return failure ? 'Connection check failed' : 'Checking connection…'
}

/**
 * Only called while nothing is connected, so there is no wording for a healthy runtime. Codes
 * other than the two named here share the general text.
 */
function stateOf({ health: { code } }: RuntimeDescriptor) {
  if (code === 'unauthenticated') return 'Sign in needed'
  return code === 'missing-executable' ? 'Setup needed' : 'Needs attention'
}
