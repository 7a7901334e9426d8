import { useEffect, useEffectEvent, useRef, useState } from 'react'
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

/** The workspace that should be open, and why it isn't, as far as both are known. */
export interface MissingWorkspace {
  path: string | null
  failure: string | undefined
}

export interface OnboardingProps {
  /** The current legal documents are already accepted. */
  legalAccepted: boolean
  /** The user had a workspace, which could not be opened. */
  isReturning: boolean
  missing: MissingWorkspace | undefined
  onComplete: (path: string, manifest: WorkspaceManifest) => Promise<void>
}

/** The answers of the first screen, kept at each change, and the workspace that they lead to. */
export function useOnboarding(props: OnboardingProps) {
  const { legalAccepted, isReturning, missing, onComplete } = props
  const [draft, setDraft] = useState<SetupDraft | null>(null)
  const [agreed, setAgreed] = useState(legalAccepted)
  const { run, running, failure, setFailure } = useAction()
  const submitting = running !== null
  const lastSave = useRef<Promise<unknown>>(Promise.resolve())
  const folder = useFolderCheck(draft?.workspacePath ?? '')
  const showError = (error: unknown) => setFailure(stepErrorMessage(error))

  useEffect(() => {
    Promise.all([BridgeClient.setupDraft(), BridgeClient.appInfo()])
      .then(([saved, application]) => {
        const draft = saved ?? freshDraft(application)
        // One press must not put an empty workspace in the place of the missing one.
        setDraft(isReturning ? { ...draft, workspacePath: '' } : draft)
      })
      .catch((error) => setFailure(stepErrorMessage(error)))
  }, [setFailure, isReturning])

  /** One save after the other, so that the last change is what stays. */
  function save(next: SetupDraft) {
    lastSave.current = lastSave.current
      .catch(() => {})
      .then(() => BridgeClient.saveSetupDraft(next))
    return lastSave.current
  }

  function change(fields: Partial<SetupDraft>) {
    if (!draft) return
    setFailure(null)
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
  useReturn(existing ? null : missing?.path, (workspacePath) => change({ workspacePath }))
  const hasValidTimezone =
    !draft || timezoneOf(draft) === 'system' || isValidTimeZone(timezoneOf(draft))
  const hasAnswers = !!draft?.executiveName.trim() && !!draft.tavrinName.trim() && hasValidTimezone
  const canEnter = existing !== null || (folder.verdict?.state === 'new' && hasAnswers)
  const canSubmit = !submitting && agreed && canEnter
  /** What the user has to do before they can go on. */
  const nextStep = canEnter
    ? !agreed && 'Agree to the terms to go on.'
    : !draft?.workspacePath.trim()
      ? 'Choose a folder to go on.'
      : folder.verdict?.state === 'new' && 'Fill in both names to go on.'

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
    nextStep,
    chooseFolder,
    submit,
  }
}

const returnCheckMs = 3000

/** Tells when the missing workspace is back, as after its drive was plugged in again. */
function useReturn(path: string | null | undefined, onReturn: (path: string) => void) {
  const tell = useEffectEvent(onReturn)
  useEffect(() => {
    if (!path) return
    const timer = setInterval(async () => {
      const found = await BridgeClient.checkWorkspaceLocation(path).catch(() => null)
      if (found?.state === 'existing') tell(path)
    }, returnCheckMs)
    return () => clearInterval(timer)
  }, [path])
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

/** As the platform writes the zone, whatever letters the user typed. */
function timezoneOf({ timezone }: SetupDraft) {
  const typed = timezone.trim() || 'system'
  const isTyped = (zone: string) => zone.toLowerCase() === typed.toLowerCase()
  return ['system', ...Intl.supportedValuesOf('timeZone')].find(isTyped) ?? typed
}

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
