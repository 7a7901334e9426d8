/*
 * Builds what stands behind the window, in an order in which the parts can use each other, and
 * then opens the window. startServices makes the shell state, the shutdown and the diagnostics,
 * hands them to createServices, and waits for its result and then for the browser. createServices
 * wires the window, menu, settings, subsystems, channels and resident mode, often through closures
 * that look a value up only when called, so that two parts can refer to each other. Both check
 * shell.quitting after long waits, since a quit can come while the start is under way.
 */
import { hostname } from 'node:os'
import { dirname, join } from 'node:path'
import type { Desktop } from '../../platform/Desktop.ts'
import { SetupDraftStore } from '../../setup/SetupDraftStore.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { sharedWriteCoordinator } from '../../workspace/coordination/sharedWriteCoordinator.ts'
import { registerAllChannels } from '../channels/registerAllChannels.ts'
import { validateChannelSender } from '../channels/registerChannel.ts'
import { createSendToWindow } from '../channels/sendToWindow.ts'
import { startDiagnostics } from '../diagnostics/startDiagnostics.ts'
import { inBackground } from '../inBackground.ts'
import { ResidentModeController } from '../resident/ResidentModeController.ts'
import { ResidentOsControls } from '../resident/ResidentOsControls.ts'
import { ShellState } from '../ShellState.ts'
import { SettingsStore } from '../settings/SettingsStore.ts'
import { buildApplicationMenu } from '../window/applicationMenu.ts'
import { configureSessionSecurity } from '../window/configureSessionSecurity.ts'
import { MainWindow } from '../window/MainWindow.ts'
import { registerPreviewProtocol } from '../window/previewProtocol.ts'
import { RoutineNotifier } from '../window/RoutineNotifier.ts'
import { WindowViews } from '../window/WindowViews.ts'
import { loadDeviceIdentity } from '../workspace/loadDeviceIdentity.ts'
import { openLastWorkspace } from '../workspace/switchWorkspace.ts'
import { Lifecycle } from './Lifecycle.ts'
import { migrateDevelopmentSettings } from './migrateDevelopmentSettings.ts'
import { ShutDown } from './ShutDown.ts'
import { startSubsystems } from './startSubsystems.ts'

/** Starts everything behind the window, and then the window. */
export async function startServices(desktop: Desktop) {
  const shell = new ShellState()
  const shutDown = new ShutDown(shell)
  const log = startDiagnostics(desktop, (sender) => validateChannelSender(shell, sender))
  try {
    const created = createServices({ desktop, shell, shutDown, log })
    // The promise itself is stored, not its result, so it is in place while the services are still
    // being made. By this line createServices has run only as far as its first await.
    shutDown.start = created
    const { window, resident } = await created
    await desktop.application.whenReady()
    // A quit during either wait above ends the start here, before it opens a window.
    if (shell.quitting) return
    // The window stays hidden only if the launch asked for that and nobody has asked for the
    // window since. With launchHidden true and windowRequested false, show is false; each other
    // combination gives true.
    await window.open({ show: !resident.launchHidden || shell.windowRequested })
    // A desktop panel that doesn't answer would keep the window away for seconds, and to draw the icon
    // would keep the page waiting for its documents.
    setTimeout(() => inBackground(resident.read()), 500)
  } catch (error) {
    // The error is recorded even during a quit, but then goes no further. Otherwise it reaches
    // startApplication, which tells the user and sets the exit code to 1.
    diagnostics.capture('app.failed', error)
    // A quit takes away the browser that the start is waiting for.
    if (!shell.quitting) throw error
  }
}

interface Given {
  desktop: Desktop
  shell: ShellState
  shutDown: ShutDown
  log: ReturnType<typeof startDiagnostics>
}

async function createServices({ desktop, shell, shutDown, log }: Given) {
  const { application, activity, theme } = desktop
  const { folders } = application
  const userData = (name: string) => join(folders.userData, name)
  // Resolved beside the script in process.argv[1], so the working directory doesn't matter.
  const program = (name: string) => join(dirname(process.argv[1]!), name)
  const sendToWindow = createSendToWindow(shell)

  // The window and the lifecycle need each other. The arrow functions below read `lifecycle` only
  // when they are called; reading it directly here would throw, because that constant is not
  // initialised yet.
  const window: MainWindow = new MainWindow({
    shell,
    desktop,
    bridge: program('bridge.js'),
    page: program('main_window/index.html'),
    send: sendToWindow,
    prepare: log.watchWindow,
    // Asked anew at each call, because the controller is put into lifecycle.resident only near the
    // end of this function.
    resident: () => lifecycle.resident,
    requestQuit: () => lifecycle.requestQuit(),
  })
  const lifecycle: Lifecycle = new Lifecycle({
    application,
    shell,
    shutDown,
    showMainWindow: () => window.show(),
  })
  await log.started

  // The second argument gives the first 16 hex digits, or 64 bits, of the SHA-256 of the host
  // name. As a function it is worked out only if loadDeviceIdentity calls it.
  const deviceKey = await readOwnFile(userData('device-identity.json'), (file) =>
    loadDeviceIdentity(file, () => sha256Hex(hostname()).slice(0, 16)),
  )
  const views = new WindowViews({ ...desktop, shell, window, send: sendToWindow })
  desktop.menu.set(
    buildApplicationMenu({
      openInformation: (view) =>
        inBackground(views.openInformationWindow(view), 'renderer.recovery'),
      openFeedback: () => sendToWindow('feedback.open', {}),
      openAnnouncements: () => sendToWindow('announcements.open', {}),
      openSetup: () => inBackground(views.showSetupJourney(), 'setup.failed'),
      openLegal: (document) => views.showLegalDocument(document),
      openDiagnostics: () => views.showDiagnostics(),
    }),
  )

  const settings = new SettingsStore(userData('settings.json'))
  // The result is dropped: this early read lets readOwnFile turn damaged content into a message
  // that names the file. The values for the start are read again below, once the subsystems have
  // started.
  await readOwnFile(userData('settings.json'), () => settings.read())
  await adoptInstalledSettings(application)

  const icon = join(folders.resources, application.isPackaged ? 'tavrin.png' : 'icons/tavrin.png')
  const routineNotifier = new RoutineNotifier({
    ...desktop,
    icon,
    open: (occurrenceId) =>
      inBackground(views.showRoutineOccurrence(occurrenceId), 'renderer.recovery'),
  })
  const services = await startSubsystems({
    desktop,
    shell,
    shutDown,
    settings,
    setupDraft: new SetupDraftStore(folders.userData),
    sendToWindow,
    diagnosticLog: log.logger,
    diagnosticExports: log.exports,
    trace: log.trace,
    writes: sharedWriteCoordinator,
    deviceKey,
    userData,
    residentMode: () => lifecycle.resident,
    openInformationWindow: (view) => views.openInformationWindow(view),
    routineNotifier,
    requestQuit: lifecycle.requestQuit,
  })
  // On the usual path startServices opens the window only after this function has resolved, so its
  // page finds the session, the preview protocol and the channels already set up.
  configureSessionSecurity(desktop.session, services)
  registerPreviewProtocol(desktop.session, {
    // Both resolvers look up the open workspace at each request, since another one may have opened
    // after the protocol was registered.
    library: async (id, revision) => {
      const { previews } = shell.workspace.require('library')
      const { reference, absolutePath } = await previews.resolve(id, revision)
      return { reference, path: absolutePath }
    },
    deliverable: (id, revision) =>
      shell.workspace.require('localTools').deliverables.resolve(id, revision),
  })
  registerAllChannels(services)

  // Does nothing while the workspace has no timezones. It runs every 30 seconds, on resume and on
  // window focus, so a changed zone is noticed soon after a journey or a sleep.
  const refreshTimezone = () => shell.workspace.timezones?.refresh()
  // Without unref this timer alone would keep the process alive.
  const everyHalfMinute = setInterval(refreshTimezone, 30_000).unref()
  shutDown.onEnd(() => clearInterval(everyHalfMinute))
  shutDown.onEnd(activity.onResume(refreshTimezone))
  shutDown.onEnd(application.on('windowFocus', refreshTimezone))

  const stored = await settings.read()
  const resident = new ResidentModeController({
    settings,
    controls: new ResidentOsControls({
      tray: desktop.tray,
      icon,
      openMainWindow: () => window.show(),
      requestQuit: lifecycle.requestQuit,
      // `resident` is the constant being initialised here, so it can be read only inside a
      // function that runs later.
      onTrayChange: () => inBackground(resident.read()),
    }),
    routines: {
      async pauseRoutines(paused) {
        // Without an open workspace, or one with routines, the chain gives undefined and nothing
        // happens. A pause is awaited, so the caller knows when it is done; a start is not.
        const scheduler = shell.workspace.opening?.services.routines?.scheduler
        if (paused) await scheduler?.pause()
        else scheduler?.start()
      },
      stop: () => shutDown.shutdownApplication(),
    },
    onChange: (state) => sendToWindow('settings.background.changed', state),
  })
  await resident.initialize()
  // Set only after initialize has finished, so that nobody gets this controller from the lifecycle
  // half prepared.
  lifecycle.resident = resident

  shell.aiDefaults.load(stored)
  theme.setSource(stored.appearance)
  // Not awaited, so that a workspace that opens slowly doesn't hold back the window. Without a
  // stored path, or once a quit has begun, nothing is opened.
  if (stored.activeWorkspacePath && !shell.quitting) {
    void openLastWorkspace(stored.activeWorkspacePath, services)
  }
  return { window, resident }
}

/** A damaged file is never replaced, since all that the user has chosen may still be in it. */
async function readOwnFile<T>(file: string, read: (file: string) => Promise<T>) {
  try {
    return await read(file)
  } catch (cause) {
    // An error with a system code, such as EACCES, concerns access to the file and not its
    // content, so it passes unchanged and startApplication can describe it. What remains, such as
    // a failed parse, becomes a ProductError whose message is shown to the user as it stands, with
    // the first error kept as its cause.
    if (systemErrorCode(cause)) throw cause
    const message = `${file} is damaged. Repair this file, or move it away to start without it.`
    throw new ProductError('validation-failed', message, {}, { cause })
  }
}

/** Only in the usual folder: one that was chosen for a trial must not touch the user's own work. */
async function adoptInstalledSettings({ isPackaged, folders, name }: Desktop['application']) {
  // With the application data in /home/u/.config and the name Tavrin, only /home/u/.config/Tavrin
  // goes on from here. The paths are compared as plain strings.
  if (folders.userData !== join(folders.applicationData, name)) return
  const outcome = await migrateDevelopmentSettings({
    isPackaged,
    appDataPath: folders.applicationData,
    developmentUserDataPath: folders.userData,
  })
  if (outcome === 'copied') diagnostics.emit('app.development-profile')
}
