/*
 * Builds a desktop whose windows, dialogs, clipboard and links exist in memory, and gives the test
 * the other side of it. Handlers that the application registers on channels land in a map, from
 * which `ask` calls them as a page would. What the application does towards the outside is
 * recorded on `user`, which also holds the answers it gets. Each window keeps what was sent to it.
 */
import { resolve } from 'node:path'
import type {
  ApplicationNotices,
  ChannelHandler,
  ClipboardImage,
  Desktop,
  DesktopWindow,
  SaveDialogOptions,
  WindowNotices,
} from '../../src/platform/Desktop.ts'
import { clock } from '../../src/platform/system/clock.ts'
import { Services } from '../../src/platform/system/Services.ts'
import { Notices } from '../../src/shared/Notices.ts'
import { makeStandInEncryption } from './makeStandInEncryption.ts'

/** A desktop without a computer behind it, on which a test plays the window and the user. */
export function makeStandInDesktop(userData: string) {
  // A channel has one handler; registering the same name again replaces the earlier one.
  const handlers = new Map<string, ChannelHandler>()
  // `windows.all()` hands out this very array, so a list taken earlier grows when another window
  // opens.
  const windows: ReturnType<typeof makeWindow>[] = []
  const user = {
    /** The answer to the next dialog about a file; null for a cancelled one. */
    chosenPath: null as string | null,
    dialogs: [] as SaveDialogOptions[],
    openedLinks: [] as string[],
    copiedTexts: [] as string[],
    pastedImages: [] as ClipboardImage[],
    quits: 0,
  }
  // `Object.assign` adds the fields to the `Notices` instance itself, so a test can raise notices
  // on the same object that the application listens to.
  const application = Object.assign(new Notices<ApplicationNotices>(), {
    version: '1.2.3',
    shellVersion: '1.2.3',
    runtimeVersion: process.versions.node,
    isPackaged: false,
    folders: { userData, documents: userData, resources: userData },
    // Only counts. The process goes on, so a test can look at what follows.
    quit() {
      user.quits++
    },
  })
  const { encryption, keyStore } = makeStandInEncryption(userData)
  const desktop = {
    application,
    windows: { all: () => windows },
    channels: { handle: (name: string, handler: ChannelHandler) => handlers.set(name, handler) },
    dialogs: {
      // The path stays chosen until the test changes it, so several dialogs in a row get the same
      // answer.
      async save(options: SaveDialogOptions) {
        user.dialogs.push(options)
        return user.chosenPath
      },
      // Opening answers with a list, saving with a single path: '/a/b.txt' becomes ['/a/b.txt'],
      // and a cancelled dialog stays null. The options of this dialog are not recorded.
      open: async () => user.chosenPath && [user.chosenPath],
    },
    opener: {
      openPath: async () => null,
      // `void` drops the new length that `push` returns, so the promise resolves to undefined.
      openLink: async (url: string) => void user.openedLinks.push(url),
    },
    clipboard: {
      writeText: async (text: string) => void user.copiedTexts.push(text),
      readImages: async () => user.pastedImages,
    },
    images: { fileThumbnail: async () => null, resize: async () => null },
    activity: { onResume: () => () => {}, state: async () => 'active' },
    network: { isOnline: () => true },
    processes: { usage: async () => [] },
    clock,
    // Who needs a background process builds the application first.
    services: new Services(resolve('dist')),
    encryption,
  } as unknown as Desktop

  return {
    desktop,
    application,
    user,
    keyStore,
    openWindow() {
      // Windows are not taken off the list here, so the ids 1, 2, 3 do not repeat.
      const window = makeWindow(windows.length + 1)
      windows.push(window)
      return window
    },
    /** Asks on a channel as the window's page does. */
    ask(window: DesktopWindow, channel: string, request: unknown = {}): Promise<unknown> {
      const frame = { url: 'file:///index.html', isMainFrame: true }
      // A handler may answer directly or with a promise; both come back as a promise. A channel
      // without a handler, or a handler that throws before it returns, throws right here instead
      // of rejecting.
      return Promise.resolve(handlers.get(channel)!({ window, frame }, request))
    },
  }
}

/**
 * Focus is the one state that a test can switch, through `front.isFocused`; the window is
 * otherwise visible, neither minimized nor destroyed.
 */
function makeWindow(id: number) {
  // Pairs of channel and payload in the order of sending. The payload is kept by reference, so a
  // later change to it shows here too.
  const sent: [string, unknown][] = []
  /** Whether the user has the window before them. */
  const front = { isFocused: false }
  const window = Object.assign(new Notices<WindowNotices>(), {
    id,
    sent,
    front,
    isDestroyed: () => false,
    isVisible: () => true,
    isMinimized: () => false,
    isFocused: () => front.isFocused,
    send: (channel: string, payload: unknown) => sent.push([channel, payload]),
    caughtUp: async () => {},
  })
  return window as typeof window & DesktopWindow
}
