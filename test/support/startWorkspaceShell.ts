import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { registerAllChannels } from '../../src/main/channels/registerAllChannels.ts'
import { ShellState } from '../../src/main/ShellState.ts'
import { SettingsStore } from '../../src/main/settings/SettingsStore.ts'
import { ShutDown } from '../../src/main/start/ShutDown.ts'
import { startSubsystems } from '../../src/main/start/startSubsystems.ts'
import { openLastWorkspace } from '../../src/main/workspace/switchWorkspace.ts'
import type { DesktopServices } from '../../src/platform/Desktop.ts'
import { SetupDraftStore } from '../../src/setup/SetupDraftStore.ts'
import type {
  EventChannel,
  EventOf,
  RequestChannel,
  RequestInput,
  ResponseOf,
} from '../../src/shared/contract/ChannelContract.ts'
import { WorkspaceWriteCoordinator } from '../../src/workspace/coordination/WorkspaceWriteCoordinator.ts'
import { makeStandInDesktop } from './makeStandInDesktop.ts'
import { type ChosenAgents, prepareStart } from './prepareStart.ts'

/**
 * Pairs each channel with its own payload, so that a check of `channel` also narrows the type of
 * `payload`.
 */
type Event = { [C in EventChannel]: { channel: C; payload: EventOf<C> } }[EventChannel]

/**
 * The application without its log and its real window: all services on real files, with the
 * window's end of the channels in hand. It ends with the test, or with `quit`.
 */
export async function startWorkspaceShell(
  home: string,
  agents?: ChosenAgents,
  /** Runs background processes; without it there are none. */
  processes?: DesktopServices,
) {
  // What the application starts inherits it.
  Object.assign(process.env, prepareStart(home, { agents }))
  const events: Event[] = []
  const { desktop, ask, openWindow, user, keyStore } = makeStandInDesktop(home)
  // Without `processes` this copies nothing, and the desktop keeps the services it was made with.
  Object.assign(desktop, processes && { services: processes })
  const window = openWindow()
  const shell = new ShellState()
  shell.mainWindow = window
  const shutDown = new ShutDown(shell)
  const settings = new SettingsStore(join(home, 'settings.json'))
  const stored = await settings.read()
  shell.aiDefaults.load(stored)
  const services = await startSubsystems({
    desktop,
    shell,
    shutDown,
    settings,
    setupDraft: new SetupDraftStore(home),
    // `push` returns the new length, which is at least 1, so each event counts as delivered.
    sendToWindow: (channel, payload) => events.push({ channel, payload } as Event) > 0,
    diagnosticLog: { setWorkspace() {} },
    diagnosticExports: { exportBytes: () => Promise.reject(new Error('There is no log.')) },
    trace: (_, work) => work(),
    writes: new WorkspaceWriteCoordinator(30_000, join(home, 'turns')),
    deviceKey: '0123456789abcdef',
    userData: (name) => join(home, name),
    residentMode: () => null,
    openInformationWindow: async () => {},
    routineNotifier: { notify: async () => {} },
    requestQuit() {},
  })
  registerAllChannels(services)
  // Nobody waits for this: the shell may be returned while the last workspace is still opening.
  if (stored.activeWorkspacePath) void openLastWorkspace(stored.activeWorkspacePath, services)

  const quit = () => shutDown.shutdownApplication()
  // Registered with the test, so the application is shut down even if an expectation fails before
  // `quit` is called.
  onTestFinished(quit)
  return {
    shell,
    services,
    window,
    user,
    keyStore,
    events,
    quit,
    request: <C extends RequestChannel>(channel: C, request: RequestInput<C>) =>
      ask(window, channel, request) as Promise<ResponseOf<C>>,
  }
}
