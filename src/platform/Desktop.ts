import type { Readable } from 'node:stream'
import type { SystemClock } from '../shared/SystemClock.ts'

/**
 * Everything that Tavrin asks of the computer's desktop, one capability a member.
 * The main process gets one `Desktop` from `createDesktop` and passes on only the members that a
 * service needs, so that tests and other systems can stand in for one of them.
 */
export interface Desktop {
  application: DesktopApplication
  windows: DesktopWindows
  channels: DesktopChannels
  session: DesktopSession
  dialogs: DesktopDialogs
  opener: DesktopOpener
  menu: DesktopMenu
  tray: DesktopTray
  notifications: DesktopNotifications
  clipboard: DesktopClipboard
  images: DesktopImages
  foreignPages: DesktopForeignPages
  activity: SystemActivity
  network: DesktopNetwork
  clock: SystemClock
  theme: DesktopTheme
  encryption: DesktopEncryption
  services: DesktopServices
  processes: DesktopProcesses
}

/** Takes back what a call has registered. */
export type Remove = () => void

/** A notice whose listener may say no to what is about to happen. */
export interface Refusable {
  refuse(): void
}

export interface DesktopApplication {
  /** Must come first of all: the user data folder carries the name. */
  setName(name: string): void
  readonly name: string
  readonly version: string
  readonly isPackaged: boolean
  /** Versions of this layer and of Node.js, known before the browser runs. */
  readonly shellVersion: string
  readonly runtimeVersion: string
  /** The command line without the program and its own file. */
  readonly arguments: readonly string[]
  readonly folders: DesktopFolders
  /** False when another process holds this user data folder; the holder gets `secondLaunch`. */
  claimInstance(): Promise<boolean>
  /** Starts the browser; resolves when windows and dialogs can be used. */
  whenReady(): Promise<void>
  /**
   * `beforeQuit`, then every window closes (each may refuse), then `willQuit`, then the process
   * ends. One refusal ends the attempt; a later `quit` sends every notice again.
   */
  quit(): void
  /** Ends the process at once, without notices, with the browser and all services. */
  exit(code?: number): void
  on<K extends keyof ApplicationNotices>(notice: K, listener: ApplicationNotices[K]): Remove
}

export interface DesktopFolders {
  readonly applicationData: string
  readonly userData: string
  readonly documents: string
  readonly home: string
  /** The folder of the program itself, and the one of its icons and packaged helpers. */
  readonly application: string
  readonly resources: string
}

export interface ApplicationNotices {
  /** Refused by an application that is quitting, the other one waits for its end. */
  secondLaunch: (launch: Refusable) => void
  /** The dock icon was pressed (macOS). */
  activate: () => void
  beforeQuit: (quit: Refusable) => void
  willQuit: (quit: Refusable) => void
  allWindowsClosed: () => void
  windowFocus: (window: DesktopWindow) => void
  /** A helper process of the browser, not of a page, died unexpectedly. */
  helperProcessGone: (details: ProcessGone) => void
}

export interface ProcessGone {
  reason: 'clean-exit' | 'crashed' | 'killed' | 'unknown'
  exitCode: number
}

export interface DesktopWindows {
  create(options: WindowOptions): Promise<DesktopWindow>
  all(): DesktopWindow[]
  focused(): DesktopWindow | null
}

export interface WindowOptions {
  title: string
  width: number
  height: number
  minimumWidth: number
  minimumHeight: number
  backgroundColor: string
  /** File of the bridge script, which runs before the page's code in a world of its own. */
  bridge: string
  /** Folder whose files the page may load, all of them under the page's own origin. */
  pageFolder: string
}

/** A window is created hidden. Its state answers at once, from the notices that came last. */
export interface DesktopWindow {
  readonly id: number
  /** Loads a file of the page folder; resolves when the page has loaded. */
  load(file: string): Promise<void>
  reload(): Promise<void>
  show(): void
  hide(): void
  restore(): void
  focus(): void
  /** Asks `close`, whose listener may refuse; answers whether the window closes. */
  close(): boolean
  destroy(): void
  isVisible(): boolean
  isMinimized(): boolean
  isFocused(): boolean
  isDestroyed(): boolean
  isLoading(): boolean
  /** The address of the main frame; a document of the own page has the `file:` address of its file. */
  readonly url: string
  /** Sends an event to the main frame, in order. Throws `WindowGoneError` when there is none. */
  send(channel: string, payload: unknown): void
  /** Resolves when all that the page has asked so far is received. A page that hangs isn't waited for. */
  caughtUp(): Promise<void>
  on<K extends keyof WindowNotices>(notice: K, listener: WindowNotices[K]): Remove
}

export interface WindowNotices {
  /** The first time that the page has something to show. */
  readyToShow: () => void
  show: () => void
  hide: () => void
  focus: () => void
  blur: () => void
  minimize: () => void
  restore: () => void
  close: (close: Refusable) => void
  /** Missed is a window that the user still wanted, and that went with the browser's crash. */
  closed: (details: { isMissed: boolean }) => void
  loaded: () => void
  loadFailed: (details: { code: number; description: string }) => void
  /** A navigation has begun. */
  navigating: (details: { url: string; isMainFrame: boolean; isSamePage: boolean }) => void
  /** The page asks to go elsewhere. */
  navigationAsked: (navigation: Refusable & { url: string }) => void
  /** The page asked for a new window; the layer never opens one. */
  newWindowAsked: (details: { url: string }) => void
  pageGone: (details: ProcessGone) => void
}

export interface DesktopChannels {
  /** One handler a channel, set before the first window exists. */
  handle(channel: string, handler: ChannelHandler): void
}

/** A failure's message reaches the page whole; the layer may put text before it. */
export type ChannelHandler = (sender: ChannelSender, ...values: unknown[]) => unknown

export interface ChannelSender {
  window: DesktopWindow | null
  frame: { url: string; isMainFrame: boolean }
}

export interface DesktopSession {
  /** Added to every response that the page gets. */
  setResponseHeaders(headers: Record<string, string>): void
  /** Answers each request for a microphone, camera, location or other right of the page. */
  setPermissionHandler(allow: (request: PermissionRequest) => boolean): void
  /** Answers every address of the `tav-preview` scheme. */
  handlePreviews(handler: (request: PreviewRequest) => Promise<PreviewResponse>): void
}

export interface PermissionRequest {
  window: DesktopWindow
  isMainFrame: boolean
  url: string
  permission: string
  mediaTypes: ('audio' | 'video')[]
}

export interface PreviewRequest {
  method: string
  url: string
  /** Names in lower case. */
  headers: Record<string, string>
}

export interface PreviewResponse {
  status: number
  headers: Record<string, string>
  /** Read only as fast as the page takes it, and destroyed when the page no longer wants it. */
  body: Readable | string | null
}

export interface DesktopDialogs {
  /** The chosen paths, or null when cancelled. */
  open(options: OpenDialogOptions): Promise<string[] | null>
  /** The chosen path, or null when cancelled; creates nothing. */
  save(options: SaveDialogOptions): Promise<string | null>
  /** The number of the pressed button. */
  message(options: MessageDialogOptions): Promise<number>
  /** For when nothing else can be shown any more. */
  error(title: string, text: string): Promise<void>
}

export interface FileFilter {
  name: string
  extensions: string[]
}

export interface OpenDialogOptions {
  title: string
  choose: 'files' | 'folders'
  multiple?: boolean
  canCreateFolders?: boolean
  defaultPath?: string
  button?: string
  filters?: FileFilter[]
}

export interface SaveDialogOptions {
  title: string
  /** A file name, or a whole path. */
  defaultPath: string
  canCreateFolders?: boolean
  button?: string
  filters?: FileFilter[]
}

export interface MessageDialogOptions {
  type: 'info' | 'warning' | 'error'
  title: string
  message: string
  detail?: string
  buttons?: string[]
  defaultButton?: number
  cancelButton?: number
}

export interface DesktopOpener {
  /** Opens a web address in the user's browser; fails when that cannot start. */
  openLink(url: string): Promise<void>
  /** Opens a file or folder with its program; answers what went wrong, or null. */
  openPath(path: string): Promise<string | null>
  /** Shows a file in the file manager. */
  revealFile(path: string): Promise<void>
}

export interface DesktopMenu {
  /**
   * Replaces the application menu. It is drawn in a strip above the page, whose height the page's
   * styles find as `--menu-bar-height`; a page that fills the window subtracts it from `100vh`.
   */
  set(menus: Menu[]): void
}

export interface Menu {
  text: string
  entries: MenuEntry[]
}

export type MenuEntry =
  | { kind: 'action'; text: string; action: () => void }
  | { kind: 'separator' }
  | { kind: 'standard'; action: StandardMenuAction }

/** The layer knows their texts, keys and what they do. */
export type StandardMenuAction =
  | 'quit'
  | 'close'
  | 'minimize'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'reload'
  | 'actualSize'
  | 'zoomIn'
  | 'zoomOut'
  | 'fullScreen'

export interface DesktopTray {
  /** Null where the desktop has no tray, or the icon cannot be read. */
  create(options: { icon: string; tooltip: string; open: () => void }): Promise<TrayIcon | null>
  /** The desktop may have a tray from now on: one that came late, or is back. */
  onAppeared(listener: () => void): Remove
}

export interface TrayIcon {
  setMenu(entries: Exclude<MenuEntry, { kind: 'standard' }>[]): void
  /** The desktop's tray went away; the icon is gone with it. */
  onLost(listener: () => void): Remove
  remove(): void
}

export interface DesktopNotifications {
  /** Shows a few words outside the window; false where the desktop shows none. */
  show(options: NotificationOptions): Promise<boolean>
}

export interface NotificationOptions {
  title: string
  body: string
  /** The file of a picture. */
  icon: string
  /** Called when the user presses it. */
  open(): void
}

export interface DesktopClipboard {
  writeText(text: string): Promise<void>
  /** The images in the clipboard, in order; quick, and without a prompt. */
  readImages(): Promise<ClipboardImage[]>
}

export interface ClipboardImage {
  mediaType: 'image/png' | 'image/jpeg'
  bytes: Buffer
}

export interface DesktopImages {
  /** Decodes PNG, JPEG, GIF or WebP, makes it fit and encodes it; null when it is no image. */
  resize(image: Buffer, options: ResizeOptions): Promise<ResizedImage | null>
  /** A small PNG picture of a file, or null where the desktop makes none. */
  fileThumbnail(path: string, size: { width: number; height: number }): Promise<Buffer | null>
}

export interface ResizeOptions {
  maximumWidth: number
  maximumHeight: number
  format: 'png' | 'jpeg'
  /** 1 to 100, for JPEG. */
  quality?: number
  /** Colour behind transparent parts. */
  background?: string
}

interface ResizedImage {
  bytes: Buffer
  width: number
  height: number
}

export interface DesktopForeignPages {
  /**
   * Opens a page from the web that nobody sees. It shares nothing with any other page, may ask for no
   * right and download nothing, and leaves nothing behind.
   */
  open(url: string, options: ForeignPageOptions): Promise<ForeignPage>
}

export interface ForeignPageOptions {
  width: number
  height: number
  userAgent: string
  /** Whether the page may go to another address. */
  mayGoTo(url: string): boolean
}

export interface ForeignPage {
  isClosed(): boolean
  /** Where the page is now. */
  readonly url: string
  /** Runs code beside the page's own, which can't change it, and answers its value. */
  run(code: string): Promise<unknown>
  close(): Promise<void>
}

/** Whether somebody is at the computer, and when it wakes up. */
export interface SystemActivity {
  /** Idle is a computer without any input for so many seconds, at least 60. */
  state(idleSeconds: number): Promise<ActivityState>
  onResume(listener: () => void): Remove
}

/** `active` also where the computer can't tell: whoever waits for an idle one would wait for ever. */
export type ActivityState = 'active' | 'idle' | 'locked'

export interface DesktopNetwork {
  /** False when no connection leads out of the computer; whether one works is not known. */
  isOnline(): boolean
}

export interface DesktopTheme {
  /** What the page sees as its preferred colour scheme. */
  setSource(source: 'system' | 'light' | 'dark'): void
}

export interface DesktopEncryption {
  /**
   * Fetches this user's key from the system's key store. That can show a password prompt and wait for
   * the answer, so nothing on the way to the window may ask.
   * A missing key is made anew only when `mayCreateKey` agrees that nothing was encrypted before.
   * A failure has the reason `unavailable`, `locked` or `lost`; who asks again later may succeed.
   */
  unlock(mayCreateKey: () => Promise<boolean>): Promise<TextCipher>
}

export interface TextCipher {
  encrypt(text: string): Buffer
  /** Fails for bytes that were damaged, or encrypted with another key. */
  decrypt(bytes: Uint8Array): string
}

export interface DesktopServices {
  /** Starts a background process from a program file that lies beside the main process's own. */
  fork(program: string, name: string): ServiceProcess
  /** Two ends of a private channel; one is handed to a service with `post`. */
  createPortPair(): [ServicePort, ServicePort]
}

/** Values are copied as by structured clone: `undefined`, dates, maps and binary data survive. */
export interface ServicePort {
  post(message: unknown, ports?: ServicePort[]): void
  /** Messages wait until `start`. */
  start(): void
  close(): void
  on(notice: 'message', listener: (message: unknown, ports: ServicePort[]) => void): Remove
  /** The other end was closed, or its process has ended. */
  on(notice: 'closed', listener: () => void): Remove
}

export interface ServiceProcess {
  readonly name: string
  readonly pid: number | undefined
  readonly stdout: Readable
  readonly stderr: Readable
  /** Sends on the channel that every service has from its start. */
  post(message: unknown, ports?: ServicePort[]): void
  kill(): void
  on(notice: 'spawned', listener: () => void): Remove
  on(notice: 'message', listener: (message: unknown, ports: ServicePort[]) => void): Remove
  /** Always comes, after `kill` too; an end by a signal has a code other than 0. */
  on(notice: 'exit', listener: (code: number) => void): Remove
}

export interface DesktopProcesses {
  /** What the application uses: this process, and all that it has started. */
  usage(): Promise<ProcessUsage[]>
}

export interface ProcessUsage {
  pid: number
  /** Processor time since the process began. */
  cpuSeconds: number
  residentBytes: number
}
