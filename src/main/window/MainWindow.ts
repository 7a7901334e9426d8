/*
 * Creates the main window, keeps it in shell.mainWindow and attaches its listeners before the page
 * loads. Those who call open during a creation share its promise, and show adds bringing the
 * window forward, which is also the way back after a loss. The listeners report whether the window
 * is in use and when its page is left, decide whether a close hides the window or quits, keep
 * foreign pages out, and reload after a crash. When a window has closed, the reference is cleared,
 * so the next open makes a new one.
 */
import { dirname } from 'node:path'
import type { Desktop, DesktopWindow, ProcessGone } from '../../platform/Desktop.ts'
import { adaptiveRoutines } from '../../routines/demand/Demand.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { externalLinkHandler } from '../../shared/externalLinks.ts'
import type { SendToWindow } from '../channels/registerChannel.ts'
import { inBackground } from '../inBackground.ts'
import type { ResidentModeController } from '../resident/ResidentModeController.ts'
import type { ShellState } from '../ShellState.ts'
import { RendererCrashRecovery } from './RendererCrashRecovery.ts'

interface Needs {
  shell: ShellState
  desktop: Pick<Desktop, 'windows' | 'opener' | 'dialogs'>
  /** The bridge's script and the start page, as built. */
  bridge: string
  page: string
  send: SendToWindow
  /** Sees every new window before its page is loaded. */
  prepare: (window: DesktopWindow) => void
  /**
   * A function, because the controller is made after this object; null means that there is none
   * yet.
   */
  resident: () => ResidentModeController | null
  requestQuit: () => void
}

const mostReturns = 3

/** Makes the one window, keeps it to the application's own page and brings it back. */
export class MainWindow {
  #needs: Needs
  /**
   * The creation under way, or null. It is cleared also after a failure, so that the next open can
   * try again.
   */
  #opening: Promise<DesktopWindow> | null = null
  /** When the window last came back after the browser had died. */
  #returns: number[] = []

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The window, made anew when it is gone; resolves when its page has loaded. */
  async open({ show } = { show: true }) {
    // The start and the user may ask at the same moment, and there must be only one.
    if (!this.#opening) {
      // A window that exists is returned as it is, whatever `show` says.
      const window = this.current()
      if (window) return window
      // Nothing is awaited between the check and this assignment, so a second caller can't slip in
      // between. That caller's `show` is ignored: if the start opens the window hidden and the
      // user asks for it meanwhile, it is show() that brings it forward afterwards.
      this.#opening = this.#create(show).finally(() => {
        this.#opening = null
      })
    }
    return this.#opening
  }

  async #create(show: boolean) {
    const { desktop, shell, bridge, page } = this.#needs
    const window = await desktop.windows.create({
      title: 'Tavrin',
      width: 1440,
      height: 920,
      minimumWidth: 860,
      minimumHeight: 640,
      backgroundColor: '#111510',
      bridge,
      pageFolder: dirname(page),
    })
    // Stored before the page loads, so current() already finds the window and its closed listener
    // recognises it.
    shell.mainWindow = window
    this.#needs.prepare(window)
    // Shown only once the page is ready to be seen, which avoids an empty frame.
    if (show) window.on('readyToShow', () => window.show())
    this.#tellForeground(window)
    this.#tellLeaving(window)
    this.#decideClosing(window)
    this.#keepToOwnPage(window)
    this.#recoverFromCrashes(window)
    // This comes last, because listeners added after it could miss what happens during loading.
    await window.load(page)
    return window
  }

  /** Brings the window forward, also after it was closed. */
  async show() {
    if (this.#needs.shell.quitting) return
    bringForward(await this.open())
  }

  current() {
    const window = this.#needs.shell.mainWindow
    return window && !window.isDestroyed() ? window : null
  }

  #tellForeground(window: DesktopWindow) {
    const { shell, send } = this.#needs
    // The state is read anew at each notice, so the order of the notices doesn't matter. 'loaded'
    // is among them because a fresh page has heard none of the earlier ones.
    const tell = () => send('app.windowForeground.changed', { foreground: shell.isWindowInUse })
    for (const notice of [
      'show',
      'hide',
      'focus',
      'blur',
      'minimize',
      'restore',
      'loaded',
    ] as const) {
      window.on(notice, tell)
    }
    window.on('focus', () => {
      if (shell.quitting) return
      // Without an open workspace that has routines, a focus asks for no refresh.
      const { scheduler } = shell.workspace.opening?.services.routines ?? {}
      for (const routineId of adaptiveRoutines) scheduler?.requestRefresh(routineId)
    })
  }

  #tellLeaving(window: DesktopWindow) {
    const tell = () => this.#needs.shell.notices.emit('pageLeft')
    for (const notice of ['hide', 'closed', 'pageGone'] as const) window.on(notice, tell)
    window.on('navigating', ({ isMainFrame, isSamePage }) => {
      // A move inside a frame, or to another place on the same page, leaves the page standing and
      // doesn't count.
      if (isMainFrame && !isSamePage) tell()
    })
  }

  #decideClosing(window: DesktopWindow) {
    const { shell, resident, requestQuit } = this.#needs
    window.on('close', (close) => {
      // Without resident mode the close goes ahead, and the closed listener below then asks for
      // the quit.
      if (!resident()?.shouldKeepRunning) return
      close.refuse()
      // Without the tray nothing could bring the window back, so it stays open.
      if (resident()?.canHideWindow) window.hide()
    })
    window.on('closed', ({ isMissed }) => {
      // A late notice from an earlier window must not clear the reference to its successor.
      if (shell.mainWindow !== window) return
      shell.mainWindow = null
      // #mayReturn stands last because it records a return each time it is called; a normal close
      // or a quit must not use up one of them.
      if (isMissed && !shell.quitting && this.#mayReturn()) {
        diagnostics.emit('renderer.recovery', { outcome: 'started', stage: 'runtime' })
        return inBackground(this.show())
      }
      // Also reached when the window has died too often to come back: the application then quits,
      // unless it should keep running without a window.
      if (!shell.quitting && !resident()?.shouldKeepRunning) requestQuit()
    })
  }

  /** A browser that dies again and again would keep the computer busy for nothing. */
  #mayReturn() {
    // Only the last 60 seconds count, this attempt included. After returns at 0, 20 and 40 s, one
    // at 50 s makes four entries and is refused; at 65 s the first would have dropped out, leaving
    // three, which is allowed. performance.now is not affected by changes of the system clock.
    const now = performance.now()
    this.#returns = [...this.#returns.filter((time) => now - time < 60_000), now]
    return this.#returns.length <= mostReturns
  }

  #keepToOwnPage(window: DesktopWindow) {
    const { opener, dialogs } = this.#needs.desktop
    const openLink = externalLinkHandler(
      (url) => opener.openLink(url),
      () => {
        const told = dialogs.message({
          type: 'error',
          title: 'Could not open link',
          message: 'Your browser could not open this link.',
          detail: 'Try again, or copy the link and paste it into your browser.',
        })
        inBackground(told)
      },
    )
    window.on('newWindowAsked', ({ url }) => openLink(url))
    window.on('navigationAsked', (navigation) => {
      // Only addresses with file: may load in this window. Others are refused here and not passed
      // to the browser, unlike a request for a new window.
      if (!navigation.url.startsWith('file:')) navigation.refuse()
    })
  }

  #recoverFromCrashes(window: DesktopWindow) {
    const { shell, desktop } = this.#needs
    // Asked again each time, since a quit or the end of the window can come while a reload or a
    // dialog is awaited.
    const available = () => !shell.quitting && !window.isDestroyed()
    const recovery = new RendererCrashRecovery({
      available,
      now: () => performance.now(),
      async reload() {
        diagnostics.emit('renderer.recovery', { outcome: 'started' })
        await window.reload()
      },
      async prompt() {
        diagnostics.emit('renderer.recovery', { outcome: 'blocked' })
        // The only button is the default and the cancel button too, so closing the dialog leads on
        // just as pressing it does.
        await desktop.dialogs.message({
          type: 'warning',
          title: 'Restore Tavrin',
          message: 'The interface stopped unexpectedly.',
          detail:
            'Background work is still running. Reload the interface to continue. Unsaved text may need to be entered again.',
          buttons: ['Reload interface'],
          defaultButton: 0,
          cancelButton: 0,
        })
      },
    })
    window.on('pageGone', async (details: ProcessGone) => {
      diagnostics.emit('renderer.failed', { exitCode: details.exitCode, stage: 'runtime' })
      try {
        await recovery.recover(details)
      } catch (error) {
        diagnostics.capture('renderer.recovery', error, { outcome: 'failed' })
        // The failure is recorded in any case, but a dialog makes no sense once the window is gone
        // or the application is quitting.
        if (!available()) return
        const text = 'The interface could not reload. Quit and reopen Tavrin to restore it.'
        inBackground(desktop.dialogs.error('Restore Tavrin', text))
      }
    })
  }
}

/**
 * Also reveals a window that was created hidden, since MainWindow.show calls this after open. A
 * minimized window is restored first, so that the focus goes to one that can be seen.
 */
export function bringForward(window: DesktopWindow) {
  if (window.isMinimized()) window.restore()
  window.show()
  window.focus()
}
