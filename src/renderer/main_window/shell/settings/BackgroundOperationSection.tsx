/*
 * Shows and changes what the app does once its window is closed, above all whether it starts at
 * login. State and actions come from useBackgroundOperation, and this code only decides what to
 * show for them. Problems appear in two separate notices, one for an issue reported within the
 * state and one for an error of the hook, and both offer checkAgain.
 */
import { useId } from 'react'
import type { BackgroundOperationState } from '../../../../shared/records/backgroundOperation.ts'
import { Button } from '../elements/Button.tsx'
import { Checkbox } from '../elements/Checkbox.tsx'
import { Notice } from '../elements/Notice.tsx'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import { routinesPausedText } from './routinesPausedText.ts'
import styles from './settings.module.css'
import { useBackgroundOperation } from './useBackgroundOperation.ts'

/**
 * The Record type demands a text for every issue, so a new kind of issue does not compile until it
 * has one here.
 */
const issueTexts: Record<NonNullable<BackgroundOperationState['issue']>, string> = {
  'login-approval': 'Allow Tavrin in your system’s Login Items settings.',
  'login-mismatch': 'Your system hasn’t applied the login setting.',
  'login-unavailable': 'The login setting couldn’t be verified.',
  'controls-unavailable':
    'Background controls couldn’t start. Tavrin will keep its window open. Use Quit to exit.',
}

/** What goes on after the window was closed. */
export function BackgroundOperationSection() {
  const operation = useBackgroundOperation()
  const { state, busy, error, startsAtLogin } = operation
  // Also false while the state is still null, which is why the note about the installed app asks
  // for the state as well. With support missing, a ticked box stays usable so that it can be
  // cleared, but an unticked one is disabled.
  const isSupported = state?.login.supported ?? false
  // Chooses both the text and the buttons of the warning. 'controls-unavailable' has nothing to do
  // with the login items, so it gets no button for the system settings; the login issues get that
  // button only where login is supported.
  const issue = state?.issue
  // Ties the note to the checkbox, so a screen reader reads out why the box can't be used.
  const noteId = useId()

  return (
    <SettingsSection
      title="Background operation"
      summary="Runs after the window closes"
      anchor="background"
    >
      <p className={styles.note}>Closing the window keeps Tavrin running. Use Quit to exit.</p>
      {state?.routinesPaused && <Notice>{routinesPausedText}</Notice>}
      <div className={styles.actions}>
        <Checkbox
          label="Start at login"
          aria-describedby={noteId}
          checked={startsAtLogin}
          // Without the system's help it can still be switched off.
          disabled={!state || busy || (!isSupported && !startsAtLogin)}
          onChange={(event) => operation.setStartAtLogin(event.target.checked)}
        />
        <p id={noteId}>{state && !isSupported && 'Available in the installed app.'}</p>
        <p role="status">{busy && 'Saving…'}</p>
      </div>
      {issue && (
        <Notice
          tone="warning"
          action={
            <div className={styles.actions}>
              {issue !== 'controls-unavailable' && isSupported && (
                <Button small disabled={busy} onClick={operation.openLoginSettings}>
                  Open system settings
                </Button>
              )}
              <Button small disabled={busy} onClick={operation.checkAgain}>
                Check again
              </Button>
            </div>
          }
        >
          {issueTexts[issue]}
        </Notice>
      )}
      {error && (
        <Notice
          tone="danger"
          action={
            <Button small disabled={busy} onClick={operation.checkAgain}>
              Try again
            </Button>
          }
        >
          {error}
        </Notice>
      )}
    </SettingsSection>
  )
}
