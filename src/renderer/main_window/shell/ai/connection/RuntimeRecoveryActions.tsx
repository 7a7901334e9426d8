/*
 * Offers what can be done for a runtime, chosen by its health code: one main remedy, and beside it
 * the program with the ways to check again or choose another. The parts hold no state of their
 * own; they call the repair object they are given and are disabled while any of its actions runs.
 */
import type { RuntimeDescriptor } from '../../../../../shared/records/runtimeStatus.ts'
import { Button } from '../../elements/Button.tsx'
import { Disclosure } from '../../elements/Disclosure.tsx'
import styles from './connection.module.css'
import { RuntimeReadinessIdentity } from './RuntimeReadinessIdentity.tsx'
import type { RuntimeRepair } from './useRuntimeRepair.ts'

interface Props {
  status: RuntimeDescriptor
  repair: RuntimeRepair
}

/** The one button that does what a runtime lacks. */
export function RuntimeRemedyButton({ status, repair }: Props) {
  const { providerId, runtimeDisplayName, health } = status
  const isBusy = repair.running !== null
  // A remedy exists for a missing sign-in and for a missing or outdated program. Everything else,
  // such as 'network' or 'crashed', can only be checked again.
  switch (health.code) {
    case 'unauthenticated':
      return (
        <Button kind="primary" disabled={isBusy} onClick={() => repair.signIn(providerId)}>
          {providerId === 'openai' ? 'Sign in with ChatGPT' : 'Connect Claude'}
        </Button>
      )
    // Both open the same installation page. Nothing checks the runtime afterwards, so the user has
    // to press 'Check again'.
    case 'missing-executable':
    case 'unsupported-version':
      return (
        <Button kind="primary" disabled={isBusy} onClick={() => repair.install(providerId)}>
          {health.code === 'missing-executable' ? 'Install' : 'Update'} {runtimeDisplayName}
        </Button>
      )
    default:
      return <CheckButton kind="primary" providerId={providerId} repair={repair} />
  }
}

/** The program of a runtime, and the ways to look again or to take another one. */
export function RuntimeRecoveryActions({ status, repair }: Props) {
  const { providerId, canChooseExecutable, health } = status
  const isSignInMissing = health.code === 'unauthenticated'
  // True when the main button does something other than check. Only then is a small check button
  // added, so 'network' doesn't end up with two of them.
  const hasOtherRemedy =
    isSignInMissing || ['missing-executable', 'unsupported-version'].includes(health.code)
  const program = (
    <div className={styles.program}>
      <RuntimeReadinessIdentity status={status} />
      {canChooseExecutable && (
        <Button
          small
          disabled={repair.running !== null}
          onClick={() => repair.chooseProgram(providerId)}
        >
          Choose executable
        </Button>
      )}
      {hasOtherRemedy && <CheckButton small providerId={providerId} repair={repair} />}
    </div>
  )
  // When only the sign-in is missing the program itself is there, so its details are folded away.
  if (!isSignInMissing) return program
  return (
    <Disclosure title="Connection details" className={styles.details}>
      {program}
    </Disclosure>
  )
}

interface CheckProps {
  providerId: string
  repair: RuntimeRepair
  kind?: 'primary'
  small?: boolean
}

/**
 * What remains in look is kind and small, which go to the button unchanged. Busy shows only for a
 * check, while any running action disables the button.
 */
export function CheckButton({ providerId, repair, ...look }: CheckProps) {
  const isChecking = repair.running === 'check'
  return (
    <Button
      {...look}
      busy={isChecking}
      disabled={repair.running !== null}
      onClick={() => repair.checkAgain(providerId)}
    >
      {isChecking ? 'Checking…' : 'Check again'}
    </Button>
  )
}
