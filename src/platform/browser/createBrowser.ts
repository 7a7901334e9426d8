import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { ApplicationMenu } from './ApplicationMenu.ts'
import { activityState } from './activityState.ts'
import { BrowserProcess } from './BrowserProcess.ts'
import { Channels } from './Channels.ts'
import { Clipboard } from './Clipboard.ts'
import { Dialogs } from './Dialogs.ts'
import { ForeignPages } from './ForeignPages.ts'
import { HiddenPage } from './HiddenPage.ts'
import { Images } from './Images.ts'
import type { LaunchedBrowser } from './launchBrowser.ts'
import { Session } from './Session.ts'
import { Theme } from './Theme.ts'
import { Windows } from './Windows.ts'
import { Zoom } from './Zoom.ts'

interface BrowserOptions {
  /** The browser's own folder, kept between starts; asked when it starts. */
  profileFolder: () => string
  /** The browser's program file; without it, the one that is installed. */
  executable?: string
  headless: boolean
  /** A browser that was started before this code was read. */
  launched?: LaunchedBrowser
  /** What a window shows before its page. */
  title?: string
  backgroundColor?: string
  /** The user wants the application to end. */
  quit?: () => void
  /** The layer's script for every page, built from `page/page.ts`. */
  pageScript?: string
}

/** The half of the desktop that a Chromium browser gives: windows, dialogs, menu, clipboard. */
export function createBrowser(options: BrowserOptions) {
  const channels = new Channels()
  const session = new Session()
  // Built beside the program of the main process.
  const pageScript = options.pageScript ?? join(dirname(fileURLToPath(import.meta.url)), 'page.js')
  const drawAnew = () => {
    // A window that is just closing needs no new look.
    for (const window of windows.all()) window.applyLook().catch(() => {})
  }
  const noteFile = (name: string) => () => join(options.profileFolder(), name)
  const theme = new Theme(noteFile('tavrin-theme'), drawAnew)
  const zoom = new Zoom(noteFile('tavrin-zoom'), drawAnew)
  const look = { title: 'Tavrin', backgroundColor: '#111510', theme }
  const browser = new BrowserProcess({ ...look, ...options })
  const menu = new ApplicationMenu({
    zoom,
    quit: () => options.quit?.(),
    changed: () => {
      for (const window of windows.all()) window.drawMenu()
    },
  })
  const windows = new Windows(browser, { channels, session, menu, theme, zoom, pageScript })

  return {
    start: () => browser.start(),
    stop: () => browser.stop(),
    windows,
    channels,
    session,
    menu,
    theme,
    dialogs: new Dialogs(windows),
    clipboard: new Clipboard(windows),
    activityState: (idleSeconds: number) => activityState(windows, idleSeconds),
    foreignPages: new ForeignPages(browser),
    images: new Images(new HiddenPage({ browser, session, pageScript })),
  }
}
