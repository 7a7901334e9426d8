/*
 * Reads and changes the settings kept in one JSON file. Reads go through a snapshot cache and may
 * hand back just a projection. Changes all pass through one queued step that reads the latest
 * settings, asks a patch function for the fields to replace, checks the merged result against the
 * schema and writes the file atomically. Account changes take the same path but with their own
 * reader, and leave their rules to accountChanges.ts. Maps by workspace or provider are rebuilt
 * around the one entry that changes, because a patch replaces whole fields.
 */
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { FileSnapshotCache } from '../../shared/node/storage/FileSnapshotCache.ts'
import { throwIfStorageUnavailable } from '../../shared/node/storage/throwIfStorageUnavailable.ts'
import { writeJsonAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import type { AiProfiles } from '../../shared/records/aiProfiles.ts'
import type { Dashboard } from '../../shared/records/dashboard.ts'
import { defaultDashboard, sortedDashboard } from '../../shared/records/dashboardLayout.ts'
import {
  defaultExternalAccountPreferences,
  type ExternalAccountPreferences,
  externalAccountPreferencesSchema,
} from '../../shared/records/externalAccounts.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import {
  type AccountChangeProof,
  type RuntimeAccountChange,
  runtimeAccountChangeSchema,
} from '../../shared/records/runtimeAccountChanges.ts'
import {
  beginAccountChange,
  completeAccountChange,
  proveAccountChange,
  type RuntimeConnectionKey,
  storedAccountChange,
} from './accountChanges.ts'
import {
  type AppSettings,
  appSettingsSchema,
  type BackgroundOperationSettings,
  defaultSettings,
  parseSettings,
} from './appSettings.ts'

type SettingsPatch = Partial<AppSettings>

/** The AI defaults of one workspace, without those of its routines. */
export type WorkspaceAiProfiles = Omit<AiProfiles, 'routines'>

/** The step of the first set-up that comes after its last one. */
const onboardingDone = { onboardingComplete: true, onboardingStep: 8 }

/** Keeps the application's settings in their one file; the only writer of it. */
export class SettingsStore {
  #file: string
  #content: FileSnapshotCache<AppSettings>
  /**
   * Every change uses the same key in this queue, so one read, merge and write ends before the
   * next begins.
   */
  #writes = new KeyedSerialQueue()

  constructor(file: string) {
    this.#file = file
    this.#content = new FileSnapshotCache(file)
  }

  /** The settings, or what the projection takes from them. Fails for a file that is damaged. */
  read(): Promise<AppSettings>
  read<T>(projection: (settings: AppSettings) => T): Promise<T>
  async read<T>(projection?: (settings: AppSettings) => T) {
    const take = projection ?? ((settings: AppSettings) => settings as T)
    try {
      return await this.#content.projectContent(parseSettings, take)
    } catch (error) {
      // Only a missing file counts as a first start. Any other failure is passed on, and since
      // changes read first, a damaged file is not overwritten with defaults.
      if (systemErrorCode(error) !== 'ENOENT') throw error
      // The projection runs on the defaults too, so callers need no case of their own for a
      // missing file.
      return take(defaultSettings())
    }
  }

  /** Changes whole fields; a function makes them from the latest settings. */
  update(patch: SettingsPatch | ((settings: AppSettings) => SettingsPatch)) {
    if (typeof patch === 'function') return this.#change(patch)
    // The change may wait in the queue; the copy keeps later edits to the caller's object out of
    // what is written.
    const given = structuredClone(patch)
    return this.#change(() => given)
  }

  setActiveWorkspace(path: string, completeOnboarding = false) {
    // Moves the path to the front without a duplicate: choosing b from [a, b, c] gives [b, a, c].
    // Without completeOnboarding the spread of false adds nothing, so the set-up fields stay as
    // they are.
    return this.#change(({ knownWorkspacePaths }) => ({
      activeWorkspacePath: path,
      knownWorkspacePaths: [path, ...knownWorkspacePaths.filter((known) => known !== path)],
      ...(completeOnboarding && onboardingDone),
    }))
  }

  aiProfiles(workspaceId: string, fallback: RunProfile): Promise<WorkspaceAiProfiles> {
    return this.read((settings) => {
      const chosen = settings.aiDefaultProfiles[workspaceId]
      const conversation = settings.conversationProfiles[workspaceId]
      const background = settings.backgroundProfiles[workspaceId] ?? null
      // Once a default is stored, the two others are true overrides and are returned as they
      // stand, with null for none.
      if (chosen) {
        const conversationOverride = conversation ?? null
        return { defaultProfile: chosen, conversationOverride, backgroundOverride: background }
      }
      // Before there was a default for all work, the profile of conversations served as one.
      const defaultProfile = conversation ?? fallback
      // Without a stored default, a background profile equal to the derived default is no
      // override: conversation A with background A gives null, with background B gives B. A
      // missing background also ends as null. The comparison is of JSON text, so the order of
      // fields counts.
      const differs = JSON.stringify(background) !== JSON.stringify(defaultProfile)
      return {
        defaultProfile,
        conversationOverride: null,
        backgroundOverride: differs ? background : null,
      }
    })
  }

  /** The provider of the default profile becomes the selected one: the window then looks after it. */
  async saveAiProfiles(workspaceId: string, profiles: WorkspaceAiProfiles) {
    const { defaultProfile, conversationOverride, backgroundOverride } = structuredClone(profiles)
    // A null override removes the workspace's entry instead of storing null. Storing the default
    // also moves aiProfiles to its first branch for this workspace from now on.
    await this.#change((settings) => ({
      aiDefaultProfiles: { ...settings.aiDefaultProfiles, [workspaceId]: defaultProfile },
      conversationProfiles: withEntry(
        settings.conversationProfiles,
        workspaceId,
        conversationOverride,
      ),
      backgroundProfiles: withEntry(settings.backgroundProfiles, workspaceId, backgroundOverride),
      selectedRuntimeProviderId: defaultProfile.providerId,
    }))
  }

  backgroundConfiguration() {
    return this.read((settings) => settings.backgroundOperation)
  }

  async saveBackgroundConfiguration(backgroundOperation: BackgroundOperationSettings) {
    await this.update({ backgroundOperation })
  }

  dashboard(workspaceId: string, dashboardId: Dashboard['dashboardId']) {
    return this.read(({ dashboardsByWorkspace }) => {
      const stored = dashboardsByWorkspace[workspaceId]?.[dashboardId]
      return stored ? sortedDashboard(stored) : defaultDashboard()
    })
  }

  async saveDashboard(workspaceId: string, given: Dashboard) {
    const dashboard = sortedDashboard(given)
    await this.#change(({ dashboardsByWorkspace }) => {
      // Keeps the workspace's other dashboards; for a workspace without an entry the spread of
      // undefined adds nothing.
      const dashboards = {
        ...dashboardsByWorkspace[workspaceId],
        [dashboard.dashboardId]: dashboard,
      }
      return {
        dashboardsByWorkspace: { ...dashboardsByWorkspace, [workspaceId]: dashboards },
      }
    })
    return dashboard
  }

  async resetDashboard(workspaceId: string, dashboardId: Dashboard['dashboardId']) {
    await this.#change(({ dashboardsByWorkspace }) => {
      const others = withEntry(dashboardsByWorkspace[workspaceId] ?? {}, dashboardId, null)
      // Dropping the last dashboard drops the workspace too: { w: { d: … } } becomes {}, while a
      // second dashboard would keep w. The default is not stored, because dashboard() supplies it
      // when there is no entry.
      const rest = Object.keys(others).length > 0 ? others : null
      return { dashboardsByWorkspace: withEntry(dashboardsByWorkspace, workspaceId, rest) }
    })
    return defaultDashboard()
  }

  externalAccountPreferences(workspaceId: string) {
    return this.read(
      (settings) =>
        settings.externalAccountPreferencesByWorkspace[workspaceId] ??
        defaultExternalAccountPreferences(workspaceId),
    )
  }

  async saveExternalAccountPreferences(given: ExternalAccountPreferences) {
    // Invalid preferences fail here, before anything is queued. The entry's key comes from the
    // checked record, and parseSettings later discards entries whose key and workspaceId differ.
    const preferences = externalAccountPreferencesSchema.parse(given)
    await this.#change((settings) => ({
      externalAccountPreferencesByWorkspace: {
        ...settings.externalAccountPreferencesByWorkspace,
        [preferences.workspaceId]: preferences,
      },
    }))
  }

  /** The account that the connection works with, as the user last chose it. */
  async selectedRuntimeAccount({ providerId, connectionId }: RuntimeConnectionKey) {
    // Without a connection there is nothing to look up, so the file is not even read.
    if (!connectionId) return null
    const settings = await this.#readForAccounts()
    return settings.selectedRuntimeAccounts[providerId]?.[connectionId] ?? null
  }

  /** Takes the first account that a connection works with. A choice of the user stands. */
  async adoptRuntimeAccount(
    { providerId, connectionId }: Required<RuntimeConnectionKey>,
    accountScope: string,
  ) {
    await this.#changeAccounts((settings) => {
      const selected = settings.selectedRuntimeAccounts[providerId] ?? {}
      const change = storedAccountChange(settings, { providerId, connectionId })
      // Tested inside the queued change, so no other change made through this store can come
      // between test and write. A pending change will settle the selection itself; an unreadable
      // one makes storedAccountChange throw, and nothing is adopted.
      if (selected[connectionId] || change?.state === 'pending') return null
      const adopted = { accountScope, selectedAt: new Date().toISOString() }
      return {
        selectedRuntimeAccounts: {
          ...settings.selectedRuntimeAccounts,
          [providerId]: { ...selected, [connectionId]: adopted },
        },
      }
    })
  }

  async readRuntimeAccountChange(connection: RuntimeConnectionKey) {
    if (!connection.connectionId) return null
    return storedAccountChange(await this.#readForAccounts(), connection)
  }

  async pendingRuntimeAccountChange(connection: RuntimeConnectionKey) {
    const change = await this.readRuntimeAccountChange(connection)
    // A completed change stays stored, so it has to be told apart from a pending one here.
    return change?.state === 'pending' ? change : null
  }

  async beginRuntimeAccountChange(given: RuntimeAccountChange) {
    // The record is checked before it is queued; beginAccountChange then decides against the
    // latest settings whether it may be stored.
    const change = runtimeAccountChangeSchema.parse(given)
    await this.#changeAccounts((settings) => beginAccountChange(settings, change))
  }

  async recordRuntimeAccountChangeProof(given: RuntimeAccountChange, proof: AccountChangeProof) {
    const change = runtimeAccountChangeSchema.parse(given)
    await this.#changeAccounts((settings) => proveAccountChange(settings, change, proof))
  }

  async completeRuntimeAccountChange(given: RuntimeAccountChange) {
    const change = runtimeAccountChangeSchema.parse(given)
    await this.#changeAccounts((settings) => completeAccountChange(settings, change))
  }

  /** Changes of different entries never lose each other: each starts from the latest settings. */
  #change(patch: (settings: AppSettings) => SettingsPatch | null, read = () => this.read()) {
    return this.#writes.run('settings', async () => {
      const settings = await read()
      const changes = patch(settings)
      // Null means that nothing needs writing; the caller still gets the current settings.
      if (!changes) return settings
      // The merge is shallow: a patch of { dashboardsByWorkspace: { w: … } } alone would lose all
      // other workspaces, which is why patches spread the old map first. A result that breaks the
      // schema throws before the file is touched.
      const changed = appSettingsSchema.parse({ ...settings, ...changes })
      await writeJsonAtomically(this.#file, changed)
      return changed
    })
  }

  #changeAccounts(patch: (settings: AppSettings) => SettingsPatch | null) {
    return this.#change(patch, () => this.#readForAccounts())
  }

  async #readForAccounts() {
    try {
      return await this.read()
    } catch (error) {
      // Gets the first look at the error and may throw one of its own; if it returns, the original
      // error goes on to the caller.
      throwIfStorageUnavailable(error)
      throw error
    }
  }
}

/** The map with the entry, or without it when there is no value. */
function withEntry<T>(map: Record<string, T>, key: string, value: T | null): Record<string, T> {
  const { [key]: _, ...others } = map
  // Only null removes. The given map is left untouched, and removing a key that it lacks does no
  // harm.
  return value === null ? others : { ...others, [key]: value }
}
