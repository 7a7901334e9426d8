import type { DesktopWindow } from '../platform/Desktop.ts'
import { Notices } from '../shared/Notices.ts'
import { AiDefaults } from './settings/AiDefaults.ts'
import { CurrentWorkspace } from './workspace/CurrentWorkspace.ts'

interface ShellNotices {
  /** Nobody sees the window's page any more, or it begins anew. */
  pageLeft(): void
}

/** What the parts of the application shell know of each other while the process lives. */
export class ShellState {
  /** The one window; null before it exists and after it was closed. */
  mainWindow: DesktopWindow | null = null
  /** Never false again once the application has begun to quit. */
  quitting = false
  /** The user asked for the window while the application was still starting. */
  windowRequested = false
  /** The opening of the last workspace at start-up, until it has ended either way. */
  startupOpening: Promise<void> | null = null
  /** Why it failed, in the user's words. */
  startupFailure: string | undefined
  readonly aiDefaults = new AiDefaults()
  /** Backups, exports and restores, by the id that the window gave them. */
  readonly backupsUnderWay = new Map<string, { stop: AbortController; ended: Promise<unknown> }>()
  readonly workspace = new CurrentWorkspace()
  readonly notices = new Notices<ShellNotices>()

  /** Whether the user has the window before them. */
  get isWindowInUse() {
    const window = this.mainWindow
    if (!window || window.isDestroyed()) return false
    return window.isVisible() && !window.isMinimized() && window.isFocused()
  }

  /** Cancels them all; resolves when each has cleaned up after itself. */
  async endBackups() {
    const backups = [...this.backupsUnderWay.values()]
    for (const { stop } of backups) stop.abort()
    await Promise.allSettled(backups.map(({ ended }) => ended))
  }
}
