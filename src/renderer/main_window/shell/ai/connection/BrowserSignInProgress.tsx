/*
 * Shows the course of a browser sign-in as text and offers the buttons that fit it. The state
 * comes from useBrowserSignIn, which polls for it; each button appears only while the session
 * allows its action.
 */
import { Button } from '../../elements/Button.tsx'
import { ProgressLine } from '../../elements/ProgressLine.tsx'
import styles from './connection.module.css'
import { useBrowserSignIn } from './useBrowserSignIn.ts'

interface Props {
  providerId: string
  onCancel?: () => void
}

/** Goes with the user through a sign-in in the browser, which can be given up at any time. */
export function BrowserSignInProgress({ providerId, onCancel }: Props) {
  const { text, canOpen, canCancel, isBusy, isCopied, ...signIn } = useBrowserSignIn(providerId)
  return (
    <div className={styles.signIn}>
      <ProgressLine label="Sign-in" />
      <p role="status">{text}</p>
      <div className={styles.buttons}>
        {canCancel && (
          <Button
            onClick={() => {
              // The caller hears of it first. RuntimeRepairDialog passes expectNoSignIn here,
              // which must have noted the giving up before the sign-in ends, or its end would be
              // reported as a failure.
              onCancel?.()
              signIn.cancel()
            }}
          >
            Cancel sign-in
          </Button>
        )}
        {canOpen && (
          <>
            <Button disabled={isBusy} onClick={signIn.copy}>
              {isCopied ? 'Link copied' : 'Copy link'}
            </Button>
            <Button kind="primary" disabled={isBusy} onClick={signIn.open}>
              Open sign-in page
            </Button>
          </>
        )}
      </div>
    </div>
  )
}
