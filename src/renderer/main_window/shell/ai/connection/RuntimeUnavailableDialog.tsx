/*
 * Asks once on mounting for the selected provider and opens a repair dialog when it is unusable
 * and the first set-up is over. The user can repair it, pick another provider, go on without AI or
 * quit. Picking another makes it the default and then checks it, and a healthy answer closes the
 * dialog.
 */
import { use, useEffect, useRef } from 'react'
import { defaultRunProfile } from '../../../../../shared/records/runProfiles.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { rendererDiagnostics } from '../../client/rendererDiagnostics.ts'
import { Button } from '../../elements/Button.tsx'
import { ProviderSelect } from '../ProviderSelect.tsx'
import { saveAiDefaults } from '../saveAiDefaults.ts'
import { RuntimeConnectionContext } from './RuntimeConnectionContext.ts'
import { RuntimeRepairDialog } from './RuntimeRepairDialog.tsx'
import { inspectRuntime, isHealthy } from './RuntimeStatusStore.ts'
import { useRuntimeRepair } from './useRuntimeRepair.ts'

/** Tells the user once, at the start, that the selected AI can't be used. */
export function RuntimeUnavailableDialog() {
  // This repair has its own attention, apart from the one behind the context; only the report of
  // changes is shared.
  const repair = useRuntimeRepair(use(RuntimeConnectionContext).changed)
  const { attention, running, show, check, dismiss } = repair
  const continueButton = useRef<HTMLButtonElement>(null)

  // Runs again if show changes its identity, which would ask the start-up question a second time.
  // That rests on a stable changed function from the context.
  useEffect(() => {
    let isShown = true
    readMissingRuntime().then(
      (status) => {
        // An answer that comes after unmounting is dropped.
        if (status && isShown) show(status)
      },
      (error) => rendererDiagnostics.capture('renderer.recovery', error),
    )
    return () => {
      isShown = false
    }
  }, [show])

  if (!attention) return null
  return (
    <RuntimeRepairDialog
      attention={attention}
      repair={repair}
      closeOnBackdrop={false}
      initialFocusRef={continueButton}
      onRequestClose={BridgeClient.quitApplication}
      alternatives={
        <>
          <Button onClick={BridgeClient.quitApplication}>Close Tavrin</Button>
          <Button ref={continueButton} onClick={dismiss}>
            Continue without AI
          </Button>
        </>
      }
    >
      <ProviderSelect
        value={attention.providerId}
        checkConnection={false}
        offerSwitchAll={false}
        disabled={running !== null}
        onChange={(selected) =>
          check(selected, async () => {
            // The default is saved before the provider is inspected, so the choice holds even if
            // that provider turns out to be unusable. If saving fails, the inspection doesn't
            // happen and the dialog shows the failure.
            await makeDefault(selected)
            return inspectRuntime(selected)
          })
        }
      />
    </RuntimeRepairDialog>
  )
}

/** Null when there is nothing to tell: the first set-up asks for an AI by itself. */
async function readMissingRuntime() {
  // Without an id this asks for the selected provider. The set-up state is read only when that one
  // is unhealthy.
  const status = await inspectRuntime()
  if (isHealthy(status)) return null
  const { initialAnchor } = await BridgeClient.setupState()
  return initialAnchor ? status : null
}

/** Else new conversations would still ask for the AI that the user doesn't have. */
async function makeDefault(providerId: string) {
  // The other defaults are read first and written back unchanged; only defaultProfile is replaced.
  const profiles = await BridgeClient.workspaceAiDefaults()
  const defaultProfile = defaultRunProfile(providerId)
  await saveAiDefaults({ ...profiles, defaultProfile })
}
