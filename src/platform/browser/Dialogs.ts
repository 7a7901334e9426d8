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
import type { PageLink } from './PageLink.ts'
import type { PageWindow } from './PageWindow.ts'

interface DialogWindows {
  /** A window with a living page that the user can see, to draw the dialog in. */
  forDialog(): PageWindow | undefined
  /** Opens a window of the dialog's own. */
  openForDialog(title: string, size: { width: number; height: number }): Promise<PageWindow>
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
      ...{ title, button, canCreateFolders, filters },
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
  #show<T>(
    title: string,
    size: { width: number; height: number },
    ask: (link: PageLink) => Promise<T>,
  ): Promise<T | null> {
    const shown = this.#last.then(async () => {
      const window = this.#windows.forDialog()
      if (window) {
        try {
          return await ask(window.link)
        } catch (error) {
          if (!(error instanceof WindowGoneError)) throw error
          if (window.isDestroyed()) return null
          // The page was reloaded or has died, and took the dialog with it.
        }
      }
      const own = await this.#windows.openForDialog(title, size)
      try {
        await own.link.perform('standAlone')
        return await ask(own.link)
      } catch (error) {
        if (own.isDestroyed()) return null
        throw error
      } finally {
        own.destroy()
      }
    })
    this.#last = shown.catch(() => {})
    return shown
  }
}
