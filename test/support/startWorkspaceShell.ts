import { cp, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import {
  type BackupService,
  registerBackupChannels,
} from '../../src/main/channels/backupChannels.ts'
import { registerMemoryChannels } from '../../src/main/channels/memoryChannels.ts'
import {
  createRegisterChannel,
  type SendToWindow,
} from '../../src/main/channels/registerChannel.ts'
import { registerSetupChannels } from '../../src/main/channels/setupChannels.ts'
import { registerWorkspaceChannels } from '../../src/main/channels/workspaceChannels.ts'
import { ShellState } from '../../src/main/ShellState.ts'
import { SettingsStore } from '../../src/main/settings/SettingsStore.ts'
import { openLastWorkspace } from '../../src/main/workspace/switchWorkspace.ts'
import { WorkspaceWatchers } from '../../src/main/workspace/WorkspaceWatchers.ts'
import type { ChannelHandler, DesktopFolders, DesktopWindow } from '../../src/platform/Desktop.ts'
import { SetupDraftStore } from '../../src/setup/SetupDraftStore.ts'
import type {
  EventChannel,
  EventOf,
  RequestChannel,
  RequestInput,
  ResponseOf,
} from '../../src/shared/contract/ChannelContract.ts'
import { defaultCommunicationStyle } from '../../src/shared/records/defaultCommunicationStyle.ts'
import type { OnboardingIdentity } from '../../src/shared/records/setupJourney.ts'
import { WorkspaceWriteCoordinator } from '../../src/workspace/coordination/WorkspaceWriteCoordinator.ts'
import { MemoryRepository } from '../../src/workspace/repository/MemoryRepository.ts'
import { WorkspaceManager } from '../../src/workspace/WorkspaceManager.ts'

export const identity: OnboardingIdentity = {
  executiveName: 'Ada',
  tavrinName: 'Tavrin',
  timezone: 'Europe/Berlin',
  communication: { ...defaultCommunicationStyle },
  storageClassification: 'local',
}

type Event = { [C in EventChannel]: { channel: C; payload: EventOf<C> } }[EventChannel]

/** A folder for user data and workspaces that goes with the test. */
export async function makeHome() {
  const home = await mkdtemp(join(tmpdir(), 'home-'))
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }))
  return home
}

/** Copies whole folders, and a backup only ends when it is cancelled. */
const backups: BackupService = {
  createFullBackup: (_, __, { signal, onProgress }) =>
    new Promise((_, reject) => {
      const nothing = { completedFiles: 0, totalFiles: 1, completedBytes: 0, totalBytes: 1 }
      onProgress({ phase: 'preflight', ...nothing, currentPath: null })
      signal.addEventListener('abort', () => reject(signal.reason))
    }),
  createMemoryExport: () => Promise.reject(new Error('No test asks for this.')),
  restoreFullBackup: (source, destination) => cp(source, destination, { recursive: true }),
}

/**
 * The workspace side of the application, built as at its start on real files, with the window's
 * end of the channels in hand. It ends with the test, or with `quit`.
 */
export async function startWorkspaceShell(home: string) {
  const events: Event[] = []
  const sendToWindow: SendToWindow = (channel, payload) => {
    events.push({ channel, payload } as Event)
    return true
  }
  const window = { id: 1 } as DesktopWindow
  const shell = new ShellState()
  shell.mainWindow = window
  const { workspace } = shell
  const writes = new WorkspaceWriteCoordinator(30_000, join(home, 'turns'))
  const memory = new MemoryRepository({ writes })
  const manager = new WorkspaceManager(writes)
  const watchers = new WorkspaceWatchers({ workspace, memory, manager, sendToWindow })
  const choices: (string | null)[] = []
  const needs = {
    shell,
    settings: new SettingsStore(join(home, 'settings.json')),
    diagnosticLog: { setWorkspace() {} },
    setupDraft: new SetupDraftStore(home),
    service: { recordUsageEvent() {} },
    dialogs: {
      open: async () => [choices.shift()].flatMap((path) => path ?? []),
      save: async ({ defaultPath }: { defaultPath: string }) => defaultPath,
    },
    application: { folders: { documents: home } as DesktopFolders },
    backups,
    manager,
    memory,
    watchers,
    sendToWindow,
  }
  const handlers = new Map<string, ChannelHandler>()
  const register = createRegisterChannel({
    shell,
    channels: { handle: (channel, handler) => handlers.set(channel, handler) },
    trace: (_, work) => work(),
  })
  registerWorkspaceChannels(register, needs)
  registerMemoryChannels(register, needs)
  registerBackupChannels(register, needs)
  registerSetupChannels(register, needs)

  const { activeWorkspacePath } = await needs.settings.read()
  if (activeWorkspacePath) openLastWorkspace(activeWorkspacePath, needs)

  const quit = async () => {
    await shell.startupOpening
    await watchers.stopWorkspaceWatchers()
  }
  onTestFinished(quit)
  return {
    shell,
    events,
    quit,
    async request<C extends RequestChannel>(channel: C, request: RequestInput<C>) {
      const sender = { window, frame: { url: 'file:///index.html', isMainFrame: true } }
      return (await handlers.get(channel)!(sender, request)) as ResponseOf<C>
    },
  }
}
