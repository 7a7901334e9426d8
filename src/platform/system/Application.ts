import { homedir } from 'node:os'
import { join } from 'node:path'
import { Notices } from '../../shared/Notices.ts'
import type {
  ApplicationNotices,
  DesktopApplication,
  DesktopFolders,
  DesktopWindow,
  Refusable,
} from '../Desktop.ts'
import { claimFolder } from './claimFolder.ts'
import { readPackage } from './readPackage.ts'
import { applicationDataFolder, documentsFolder, userDataFolder } from './systemFolders.ts'

interface ApplicationOptions {
  /** The main process's program file and what follows it on the command line. */
  program: string
  arguments: readonly string[]
  windows(): DesktopWindow[]
  /** Starts what windows and dialogs need, unless it runs. */
  start(): Promise<void>
  /** Ends it in order, so that the page keeps what it has stored. */
  stop(): Promise<void>
  /** Ends at once what would outlive this process. */
  kill(): void
}

export class Application extends Notices<ApplicationNotices> implements DesktopApplication {
  name = 'Tavrin'
  readonly version: string
  readonly isPackaged: boolean
  readonly runtimeVersion = process.versions.node
  readonly arguments: readonly string[]
  readonly folders: DesktopFolders
  #options: ApplicationOptions
  #ending = false

  constructor(options: ApplicationOptions) {
    super()
    this.#options = options
    this.arguments = options.arguments
    const { folder, version, isPackaged } = readPackage(options.program)
    this.version = version
    this.isPackaged = isPackaged
    this.folders = this.#findFolders(folder)
  }

  get shellVersion() {
    return this.version
  }

  setName(name: string) {
    this.name = name
  }

  async claimInstance() {
    const tell = () => !this.#isRefused('secondLaunch')
    if (!globalThis.launched) return claimFolder(this.folders.userData, tell)
    // The launcher has gone on only because the folder was free.
    globalThis.launched.onSecondLaunch = tell
    return true
  }

  whenReady() {
    return this.#options.start()
  }

  quit() {
    if (this.#ending || this.#isRefused('beforeQuit')) return
    for (const window of this.#options.windows()) if (!window.close()) return
    if (this.#isRefused('willQuit')) return
    this.#ending = true
    this.#options.stop().finally(() => this.exit())
  }

  exit(code?: number) {
    this.#options.kill()
    // Given `undefined`, Node.js would report a failure as success.
    process.exit(code ?? process.exitCode)
  }

  /** Makes the notices that concern all windows from those of each. */
  watch(window: DesktopWindow) {
    window.on('focus', () => this.emit('windowFocus', window))
    window.on('closed', () => {
      if (this.#options.windows().length === 0) this.emit('allWindowsClosed')
    })
    return window
  }

  #isRefused(notice: 'secondLaunch' | 'beforeQuit' | 'willQuit') {
    let refused = false
    const refusable: Refusable = {
      refuse: () => {
        refused = true
      },
    }
    this.emit(notice, refusable)
    return refused
  }

  #findFolders(application: string): DesktopFolders {
    const userData = () => userDataFolder(this.arguments, this.name)
    return {
      applicationData: applicationDataFolder(),
      // Asked each time, for the name can still change.
      get userData() {
        return userData()
      },
      // Read only when a dialog wants it.
      get documents() {
        return documentsFolder()
      },
      home: homedir(),
      application,
      resources: join(application, 'resources'),
    }
  }
}
