import { defaultRunProfile, type RunProfile } from '../../shared/records/runProfiles.ts'
import type { AppSettings } from './appSettings.ts'
import type { WorkspaceAiProfiles } from './SettingsStore.ts'

/** What new AI work starts with, kept in step with the settings and the open workspace. */
export class AiDefaults {
  providerId = 'anthropic'
  conversationProfile: RunProfile = defaultRunProfile('anthropic')
  backgroundProfile: RunProfile = defaultRunProfile('anthropic')
  claudeExecutablePath: string | null = null
  runtimeExecutablePaths: AppSettings['runtimeExecutablePaths'] = {}
  /** Counts the switches of all work to one AI: what began before the last one follows it. */
  switches = 0

  /** At the start of the application, before any workspace is open. */
  load(settings: AppSettings) {
    this.claudeExecutablePath = settings.claudeExecutablePath
    this.runtimeExecutablePaths = settings.runtimeExecutablePaths
    this.chooseProvider(settings.selectedRuntimeProviderId)
  }

  /** The program that the user has chosen for the provider's runtime. */
  executablePath(providerId: string) {
    if (providerId === 'anthropic') return this.claudeExecutablePath
    return this.runtimeExecutablePaths[providerId] ?? null
  }

  chooseProvider(providerId: string) {
    this.providerId = providerId
    this.conversationProfile = defaultRunProfile(providerId)
    this.backgroundProfile = defaultRunProfile(providerId)
  }

  /** Those of the open workspace, at its opening and after each change. */
  adoptWorkspace({
    defaultProfile,
    conversationOverride,
    backgroundOverride,
  }: WorkspaceAiProfiles) {
    this.conversationProfile = conversationOverride ?? defaultProfile
    this.backgroundProfile = backgroundOverride ?? defaultProfile
  }
}
