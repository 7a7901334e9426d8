import type {
  DesktopDialogs,
  MessageDialogOptions,
  OpenDialogOptions,
  SaveDialogOptions,
} from '../Desktop.ts'
import type { FileDialogOptions } from '../page/pageTasks.ts'
import { documentsFolder } from '../system/systemFolders.ts'
import { WindowGoneError } from '../WindowGoneError.ts'
import { fileQuestions, splitPath, usualPlaces } from './fileQuestions.ts'
import type { WindowSize } from './launchBrowser.ts'
import type { PageLink } from './PageLink.ts'
import type { PageWindow } from './PageWindow.ts'

interface DialogWindows {
  /** A window with a living page that the user can see, to draw the dialog in. */
  forDialog(): PageWindow | undefined
  /** Opens a window of the dialog's own. */
  openForDialog(size: WindowSize): Promise<PageWindow>
}

const messageSize = { width: 520, height: 260 }
const filesSize = { width: 900, height: 640 }

/** Dialogs are drawn over the page, or in a window of their own when no page could show them. */
export class Dialogs implements DesktopDialogs {
  #windows: DialogWindows
  #last: Promise<unknown> = Promise.resolve()

  constructor(windows: DialogWindows) {
    this.#windows = windows
  }

  open(options: OpenDialogOptions) {
    const { choose, multiple = false } = options
    return this.#askFiles(options, { choose, multiple })
  }

  async save(options: SaveDialogOptions) {
    const chosen = await this.#askFiles(options, { choose: 'target', multiple: false })
    return chosen?.[0] ?? null
  }

  async message(options: MessageDialogOptions) {
    const { title, buttons = [], cancelButton = Math.max(buttons.length - 1, 0) } = options
    const answer = await this.#show(title, messageSize, (link) =>
      link.perform('askMessage', options),
    )
    return answer ?? cancelButton
  }

  async error(title: string, text: string) {
    await this.message({ type: 'error', title, message: title, detail: text })
  }

  async #askFiles(
    options: OpenDialogOptions | SaveDialogOptions,
    kind: Pick<FileDialogOptions, 'choose' | 'multiple'>,
  ) {
    const { title, button, canCreateFolders = false, defaultPath, filters = [] } = options
    const documents = documentsFolder()
    const asked = {
      ...kind,
      ...(await splitPath(defaultPath, documents)),
      title,
      button,
      canCreateFolders,
      filters,
      places: await usualPlaces(documents),
    }
    return this.#show(title, filesSize, async (link) => {
      link.fileQuestions = fileQuestions
      try {
        return await link.perform('askFiles', asked)
      } finally {
        link.fileQuestions = undefined
      }
    })
  }

  /** One at a time. Null when the window was closed instead of an answer. */
  #show<T>(title: string, size: WindowSize, ask: (link: PageLink) => Promise<T>) {
    const shown = this.#last.then(async () => {
      const window = this.#windows.forDialog()
      const answer = window && (await unlessGone(() => ask(window.link)))
      if (answer !== undefined) return answer
      if (window?.isDestroyed()) return null
      // There is no page, or it was reloaded or has died and took the dialog with it.
      return this.#showAlone(title, size, ask)
    })
    this.#last = shown.catch(() => {})
    return shown
  }

  async #showAlone<T>(title: string, size: WindowSize, ask: (link: PageLink) => Promise<T>) {
    const window = await this.#windows.openForDialog(size)
    const answer = await unlessGone(async () => {
      await window.load(title)
      await window.link.perform('standAlone')
      return ask(window.link)
    })
    window.destroy()
    return answer ?? null
  }
}

/** Undefined when the page has gone meanwhile. */
async function unlessGone<T>(work: () => Promise<T>) {
  try {
    return await work()
  } catch (error) {
    if (error instanceof WindowGoneError) return undefined
    throw error
  }
}
