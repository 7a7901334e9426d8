/*
 * Lays out the dialog that explains what a provider lacks and offers the remedy. It has three
 * forms: a running browser sign-in, a known status with its remedy, and no status at all, where
 * only another check is possible. The caller owns attention and repair, and supplies its own
 * children and alternatives.
 */
import { type ReactNode, type RefObject, useId } from 'react'
import { providerDisplayName } from '../../../../../shared/records/aiProviders.ts'
import { AppDialog, DialogBody, DialogFooter, DialogHeader } from '../../elements/AppDialog.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { BrowserSignInProgress } from './BrowserSignInProgress.tsx'
import {
  CheckButton,
  RuntimeRecoveryActions,
  RuntimeRemedyButton,
} from './RuntimeRecoveryActions.tsx'
import { runtimeHealthText } from './runtimeHealthText.ts'
import type { Attention, RuntimeRepair } from './useRuntimeRepair.ts'

interface Props {
  attention: Attention
  repair: RuntimeRepair
  ariaLabel?: string
  /**
   * This and the next props down to onRequestClose go through to AppDialog untouched.
   */
  closeDisabled?: boolean
  closeOnBackdrop?: boolean
  initialFocusRef?: RefObject<HTMLElement | null>
  onRequestClose: () => void
  children?: ReactNode
  /** The ways to go on without this provider. */
  alternatives?: ReactNode
}

/** Says what a provider lacks, and helps. */
export function RuntimeRepairDialog({
  attention: { providerId, status },
  repair,
  ariaLabel,
  children,
  alternatives,
  ...dialog
}: Props) {
  const titleId = useId()
  const { running, failure } = repair
  // While this holds, the progress takes the place of message, failure and recovery actions, and
  // the main button goes. The footer then stays only if the caller still passes alternatives.
  const isSigningIn = running === 'sign-in'
  // The status is null when the question for it failed. The heading then comes from the provider's
  // name, and the failure notice gives the reason in place of a message.
  const { eyebrow, heading, message } = status
    ? runtimeHealthText(status)
    : {
        eyebrow: 'AI connection',
        heading: `Connect ${providerDisplayName(providerId)}`,
        message: null,
      }

  // An ariaLabel replaces the visible title as the dialog's name, so the two are not given
  // together.
  return (
    <AppDialog ariaLabel={ariaLabel} ariaLabelledBy={ariaLabel ? undefined : titleId} {...dialog}>
      <DialogHeader eyebrow={eyebrow} title={heading} titleId={titleId} />
      <DialogBody>
        {isSigningIn ? (
          <BrowserSignInProgress providerId={providerId} onCancel={repair.expectNoSignIn} />
        ) : (
          <>
            {message && <p>{message}</p>}
            {failure && <Notice tone="danger">{failure}</Notice>}
            {status && <RuntimeRecoveryActions status={status} repair={repair} />}
          </>
        )}
        {children}
      </DialogBody>
      {(alternatives || !isSigningIn) && (
        <DialogFooter>
          {alternatives}
          {!isSigningIn &&
            (status ? (
              <RuntimeRemedyButton status={status} repair={repair} />
            ) : (
              <CheckButton kind="primary" providerId={providerId} repair={repair} />
            ))}
        </DialogFooter>
      )}
    </AppDialog>
  )
}
