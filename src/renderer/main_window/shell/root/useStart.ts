import { useEffect, useRef, useState } from 'react'
import type { ResponseOf } from '../../../../shared/contract/ChannelContract.ts'
import { isLegalAcceptanceCurrent } from '../../../../shared/records/legal.ts'
import type { WindowSettings } from '../../../../shared/records/windowSettings.ts'
import type { WorkspaceManifest } from '../../../../shared/records/workspaceManifest.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { decodeBridgeError, describeError } from '../client/bridgeErrors.ts'
import { rendererDiagnostics } from '../client/rendererDiagnostics.ts'
import { useAppStore } from '../state/AppStore.ts'

type Stage = 'booting' | 'onboarding' | 'legal-review' | 'shell'

/** Leads from the first reads past the onboarding and the legal review to the shell. */
export function useStart(onSettings: (settings: WindowSettings) => void) {
  const [stage, setStage] = useState<Stage>('booting')
  const [legalAccepted, setLegalAccepted] = useState(false)
  const [isReturning, setIsReturning] = useState(false)
  const [openingFailure, setOpeningFailure] = useState<string>()
  const [failure, setFailure] = useState<string | null>(null)

  async function read() {
    setFailure(null)
    try {
      const [settings, { path, manifest, failure }] = await Promise.all([
        BridgeClient.settings(),
        readWorkspace(),
      ])
      onSettings(settings)
      setOpeningFailure(failure)
      const accepted = isLegalAcceptanceCurrent(settings.legalAcceptance)
      setLegalAccepted(accepted)
      setIsReturning(settings.onboardingComplete)
      if (path && manifest) await showWorkspace(path, manifest)
      if (!settings.onboardingComplete || !manifest) setStage('onboarding')
      else setStage(accepted ? 'shell' : 'legal-review')
    } catch (error) {
      rendererDiagnostics.capture('renderer.failed', error)
      setFailure(describeError(error))
    }
  }
  const firstRead = useRef(read)
  useEffect(() => void firstRead.current(), [])

  return {
    stage,
    legalAccepted,
    /** There was a workspace once, so its absence needs a word. */
    isReturning,
    /** Why it could not be opened, as far as that is known. */
    openingFailure,
    /** Why the first reads failed. */
    failure,
    retry: read,
    /** The onboarding has taken the agreement too. */
    async completeOnboarding(path: string, manifest: WorkspaceManifest) {
      await showWorkspace(path, manifest)
      setStage('shell')
    },
    async acceptLegal() {
      await BridgeClient.acceptLegal()
      setStage('shell')
    },
  }
}

/** A workspace whose folder is gone counts as none, or the user could never choose another one. */
async function readWorkspace(): Promise<ResponseOf<'workspace.current'>> {
  try {
    return await BridgeClient.currentWorkspace()
  } catch (error) {
    const { code, message: failure } = decodeBridgeError(error)
    if (code !== 'not-found') throw error
    return { path: null, manifest: null, failure }
  }
}

async function showWorkspace(path: string, manifest: WorkspaceManifest) {
  const { setWorkspace, loadDocuments } = useAppStore.getState()
  setWorkspace(path, manifest)
  await Promise.all([loadDocuments(), readActiveRuns()])
}

/** What went on while no window was open; their next events would tell, too. */
async function readActiveRuns() {
  try {
    const { runs, capacity } = await BridgeClient.activeConversationRuns()
    useAppStore.getState().setActiveConversationRuns(runs, capacity)
  } catch (error) {
    rendererDiagnostics.capture('renderer.recovery', error)
  }
}
