import { useEffect, useRef, useState } from 'react'
import { isLegalAcceptanceCurrent } from '../../../../shared/records/legal.ts'
import type { WindowSettings } from '../../../../shared/records/windowSettings.ts'
import type { WorkspaceManifest } from '../../../../shared/records/workspaceManifest.ts'
import { readTodayAhead } from '../../today/dashboard/readDashboard.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { describeError } from '../client/bridgeErrors.ts'
import { rendererDiagnostics } from '../client/rendererDiagnostics.ts'
import type { MissingWorkspace } from '../setup/useOnboarding.ts'
import { openSetupFirst } from '../setup/useSetupRoutes.ts'
import { AppRoutes } from '../state/AppRoutes.ts'
import { useAppStore } from '../state/AppStore.ts'

type Stage = 'booting' | 'onboarding' | 'legal-review' | 'shell'

/** Leads from the first reads past the onboarding and the legal review to the shell. */
export function useStart(onSettings: (settings: WindowSettings) => void) {
  const [stage, setStage] = useState<Stage>('booting')
  const [legalAccepted, setLegalAccepted] = useState(false)
  const [isReturning, setIsReturning] = useState(false)
  const [missing, setMissing] = useState<MissingWorkspace>()
  const [failure, setFailure] = useState<string | null>(null)

  async function read() {
    setFailure(null)
    try {
      const [settings, { path, manifest, lastPath, failure }] = await Promise.all([
        BridgeClient.settings(),
        BridgeClient.currentWorkspace(),
      ])
      onSettings(settings)
      setMissing({ path: lastPath ?? null, failure })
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
  useEffect(() => {
    // The documents can be seen without them.
    if (stage === 'shell') void readActiveRuns()
  }, [stage])

  return {
    stage,
    legalAccepted,
    /** There was a workspace once, so its absence needs a word. */
    isReturning,
    missing,
    /** Why the first reads failed. */
    failure,
    retry: read,
    /** The onboarding has taken the agreement too. */
    async completeOnboarding(path: string, manifest: WorkspaceManifest) {
      // Whoever is led to the set-up comes to Today later: what is read of it now would be old by then.
      await openSetupFirst()
      await showWorkspace(path, manifest)
      setStage('shell')
    },
    async acceptLegal() {
      await BridgeClient.acceptLegal()
      setStage('shell')
    },
  }
}

async function showWorkspace(path: string, manifest: WorkspaceManifest) {
  const { setWorkspace, loadDocuments } = useAppStore.getState()
  setWorkspace(path, manifest)
  if (location.pathname === AppRoutes.today) readTodayAhead()
  await loadDocuments(location.pathname.startsWith(AppRoutes.memory))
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
