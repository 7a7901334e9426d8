import { useEffect, useRef, useState } from 'react'
import type { ResponseOf } from '../../../../shared/contract/ChannelContract.ts'
import { defaultCommunicationStyle } from '../../../../shared/records/defaultCommunicationStyle.ts'
import type { SetupDraft } from '../../../../shared/records/setupJourney.ts'
import { isValidTimeZone } from '../../../../shared/records/timezones.ts'
import type {
  WorkspaceLocationState,
  WorkspaceManifest,
} from '../../../../shared/records/workspaceManifest.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { stepErrorMessage } from '../client/bridgeErrors.ts'
import { useAction } from '../state/useAction.ts'
import { useFolderCheck } from './useFolderCheck.ts'

export interface OnboardingProps {
  /** The current legal documents are already accepted. */
  legalAccepted: boolean
  /** The user had a workspace, which could not be opened. */
  isReturning: boolean
  /** Why, as far as that is known. */
  openingFailure: string | undefined
  onComplete: (path: string, manifest: WorkspaceManifest) => Promise<void>
}

/** The answers of the first screen, kept at each change, and the workspace that they lead to. */
export function useOnboarding({ legalAccepted, onComplete }: OnboardingProps) {
  const [draft, setDraft] = useState<SetupDraft | null>(null)
  const [agreed, setAgreed] = useState(legalAccepted)
  const { run, running, failure, setFailure } = useAction()
  const submitting = running !== null
  const lastSave = useRef<Promise<unknown>>(Promise.resolve())
  const folder = useFolderCheck(draft?.workspacePath ?? '')
  const showError = (error: unknown) => setFailure(stepErrorMessage(error))

  useEffect(() => {
    Promise.all([BridgeClient.setupDraft(), BridgeClient.appInfo()])
      .then(([saved, application]) => setDraft(saved ?? freshDraft(application)))
      .catch((error) => setFailure(stepErrorMessage(error)))
  }, [setFailure])

  /** One save after the other, so that the last change is what stays. */
  function save(next: SetupDraft) {
    lastSave.current = lastSave.current
      .catch(() => {})
      .then(() => BridgeClient.saveSetupDraft(next))
    return lastSave.current
  }

  function change(fields: Partial<SetupDraft>) {
    if (!draft) return
    const next = { ...draft, ...fields }
    setDraft(next)
    save(next).catch(showError)
  }

  async function chooseFolder() {
    if (submitting) return
    try {
      const { path } = await BridgeClient.chooseWorkspace('open')
      if (path) change({ workspacePath: path })
    } catch (error) {
      showError(error)
    }
  }

  /** @param leave Set the rest of the set-up aside. */
  async function submit({ leave = false } = {}) {
    if (draft && canSubmit) await run('submit', () => enter(draft, leave), stepErrorMessage)
  }

  async function enter(draft: SetupDraft, leave: boolean) {
    try {
      await save(draft)
      const { verdict, error: unchecked } = await folder.repeat()
      if (unchecked) throw new Error(unchecked)
      // The folder has changed since the user looked; the screen now shows what it holds.
      if (!verdict || !isSameFolder(folder.verdict, verdict)) return
      if (!legalAccepted) await BridgeClient.acceptLegal()
      await onComplete(verdict.path, await enterWorkspace(draft, verdict, leave))
    } catch (error) {
      await folder.repeat()
      throw error
    }
  }

  const existing = folder.verdict?.state === 'existing' ? folder.verdict : null
  const hasValidTimezone =
    !draft || timezoneOf(draft) === 'system' || isValidTimeZone(timezoneOf(draft))
  const hasAnswers = !!draft?.executiveName.trim() && !!draft.tavrinName.trim() && hasValidTimezone
  const canSubmit =
    !submitting && agreed && (existing !== null || (folder.verdict?.state === 'new' && hasAnswers))

  return {
    draft,
    change,
    agreed,
    setAgreed,
    error: failure,
    submitting,
    folder,
    existing,
    hasValidTimezone,
    canSubmit,
    chooseFolder,
    submit,
  }
}

function freshDraft(application: ResponseOf<'app.info'>): SetupDraft {
  return {
    executiveName: application.suggestedExecutiveName ?? '',
    responsibilities: '',
    tavrinName: 'Tavrin',
    communication: defaultCommunicationStyle,
    timezone: 'system',
    workspacePath: application.defaultWorkspacePath,
  }
}

const timezoneOf = ({ timezone }: SetupDraft) => timezone.trim() || 'system'

function isSameFolder(shown: WorkspaceLocationState | undefined, found: WorkspaceLocationState) {
  if (shown?.state === 'existing' && found.state === 'existing') {
    return shown.manifest.workspaceId === found.manifest.workspaceId
  }
  return shown?.state === found.state
}

async function enterWorkspace(
  draft: SetupDraft,
  verdict: WorkspaceLocationState,
  leave: boolean,
): Promise<WorkspaceManifest> {
  if (verdict.state === 'existing') {
    return BridgeClient.openWorkspace(verdict.path, verdict.manifest.workspaceId)
  }
  const { executiveName, tavrinName, communication } = draft
  const manifest = await BridgeClient.createWorkspace(verdict.path, {
    executiveName: executiveName.trim(),
    tavrinName,
    communication,
    timezone: timezoneOf(draft),
    storageClassification: 'local',
  })
  if (leave) await BridgeClient.dismissSetup()
  return manifest
}
