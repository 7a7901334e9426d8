/*
 * Provides the connection context to everything below it and shows the repair dialog over it while
 * a provider needs attention. Screens call check or connect from the context; these run in
 * useRuntimeRepair, whose attention opens and closes the dialog. Revisions are counted here, so a
 * finished sign-in reaches the screens that read them.
 */
import { type ReactNode, useCallback, useMemo, useRef, useState } from 'react'
import { providerDisplayName } from '../../../../../shared/records/aiProviders.ts'
import { Button } from '../../elements/Button.tsx'
import { RuntimeConnectionContext } from './RuntimeConnectionContext.ts'
import { RuntimeRepairDialog } from './RuntimeRepairDialog.tsx'
import { useRuntimeRepair } from './useRuntimeRepair.ts'

/** Lets every screen check and connect a provider, and helps when one can't be used. */
export function RuntimeAttentionDialog({ children }: { children: ReactNode }) {
  // A provider without an entry counts as 0, so its first change makes it 1 and the next 2.
  const [revisions, setRevisions] = useState<Readonly<Record<string, number>>>({})
  // Must keep its identity: useRuntimeRepair builds its actions anew whenever this function
  // changes.
  const changed = useCallback(
    (providerId: string) =>
      setRevisions((known) => ({ ...known, [providerId]: (known[providerId] ?? 0) + 1 })),
    [],
  )
  const repair = useRuntimeRepair(changed)
  const { attention, running, dismiss, check, connect } = repair
  const isSigningIn = running === 'sign-in'
  const laterButton = useRef<HTMLButtonElement>(null)
  // Attention and running are left out, since the screens need only the functions and the
  // revisions.
  const context = useMemo(
    () => ({ check, connect, changed, revisions }),
    [check, connect, changed, revisions],
  )
  return (
    <RuntimeConnectionContext value={context}>
      {children}
      {attention && (
        <RuntimeRepairDialog
          attention={attention}
          repair={repair}
          ariaLabel={`Connect ${providerDisplayName(attention.providerId)}`}
          closeDisabled={isSigningIn}
          initialFocusRef={laterButton}
          onRequestClose={dismiss}
          alternatives={
            !isSigningIn && (
              <Button ref={laterButton} onClick={dismiss}>
                Not now
              </Button>
            )
          }
        />
      )}
    </RuntimeConnectionContext>
  )
}
