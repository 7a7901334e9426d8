/*
 * Serves the library of the open workspace: queries, previews, changes to items, and imports from
 * a chosen folder. Items are named by id, and the library turns the id into a path before the
 * desktop opens, reveals or pictures a file. An import is inspected first and then started under
 * the inspection's id; starting and resuming both go through the watchers' exclusive run, while
 * cancelling and undoing also act on the library's queue.
 */
import type { DesktopDialogs, DesktopImages, DesktopOpener } from '../../platform/Desktop.ts'
import { mayStartProgram } from '../../shared/library/libraryFileTypes.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import type { WorkspaceLibrary } from '../workspace/openings/openLibrary.ts'
import { resumeLibraryQueue } from '../workspace/resumeLibraryQueue.ts'
import type { RegisterChannel } from './registerChannel.ts'

interface Needs extends Pick<ApplicationServices, 'shell' | 'watchers'> {
  dialogs: Pick<DesktopDialogs, 'open'>
  images: Pick<DesktopImages, 'fileThumbnail'>
  opener: Pick<DesktopOpener, 'openPath' | 'revealFile'>
}

const thumbnailSize = { width: 160, height: 120 }

export function registerLibraryChannels(register: RegisterChannel, needs: Needs) {
  const { shell, dialogs, images, opener } = needs
  // Asked again by each handler, so that none keeps the library of a workspace that has since been
  // closed.
  const library = () => {
    shell.workspace.requireOpenWorkspace()
    return shell.workspace.require('library')
  }
  const pathOf = (itemId: string) => library().files.absolutePath(itemId)

  register('library.query', (query) => library().files.query(query))
  register('library.read', ({ itemId, offset, limit }) =>
    library().files.read(itemId, offset, limit),
  )
  register('library.preview', async ({ itemId, expectedRevision }) => {
    const { reference } = await library().previews.resolve(itemId, expectedRevision)
    return reference
  })
  register('library.thumbnail', async ({ itemId }) => {
    // The path is resolved inside the `try` too: an unknown item gives a null picture like a file
    // that cannot be drawn, and the window needs no error handling for it.
    try {
      const picture = await images.fileThumbnail(await pathOf(itemId), thumbnailSize)
      // A null picture passes through as null instead of becoming a data URL without content.
      return { dataUrl: picture && `data:image/png;base64,${picture.toString('base64')}` }
    } catch {
      return { dataUrl: null }
    }
  })
  register('library.open', async ({ itemId }) => ({
    opened: await openDocument(await pathOf(itemId), opener),
  }))
  register('library.reveal', async ({ itemId }) => {
    await opener.revealFile(await pathOf(itemId))
    return { revealed: true }
  })
  register('library.move', ({ itemId, destination }) => library().files.move(itemId, destination))
  register('library.trash', ({ itemId }) => library().files.trash(itemId))
  register('library.retry', async ({ itemId }) => {
    await library().queue.retry(itemId)
    return { queued: true }
  })
  registerImports(register, needs, library)

  register('library.chooseSource', async () => {
    const title = 'Choose documents to add to Library'
    const paths = await dialogs.open({ title, choose: 'folders' })
    // Only the first path counts, and closing the dialog gives null.
    return { path: paths?.[0] ?? null }
  })
}

function registerImports(
  register: RegisterChannel,
  { shell, watchers }: Needs,
  library: () => WorkspaceLibrary,
) {
  const imports = () => library().imports
  register('library.import.inspect', ({ path, inspectionId }) =>
    imports().inspect(path, inspectionId),
  )
  register('library.import.start', ({ inspectionId }) => {
    // Fetched outside the callback, so that the import runs in the library this request was made
    // for, whenever the callback is called.
    const service = imports()
    return watchers.runExclusiveLibraryImport(() => service.start(inspectionId))
  })
  register('library.import.override', ({ inspectionId, exceptionId }) =>
    imports().overrideException(inspectionId, exceptionId),
  )
  register('library.import.latest', () => imports().latest())
  register('library.import.cancel', ({ batchId }) => {
    const { imports, queue } = library()
    const cancelled = imports.cancel(batchId)
    // The queue is paused only if a batch was really cancelled; a request that cancels nothing
    // leaves it as it is.
    if (cancelled) queue.pause()
    return { cancelled }
  })
  register('library.import.resume', ({ batchId }) => {
    const service = imports()
    return watchers.runExclusiveLibraryImport(() => service.resume(batchId))
  })
  register('library.import.exceptions', ({ batchId, offset, limit }) =>
    imports().exceptions(batchId, offset, limit),
  )
  register('library.import.undo', async ({ batchId }) => {
    // Kept before the wait, so that the queue resumed below belongs to the workspace whose import
    // was undone. Without a library `imports()` throws first, and the `!` is not reached.
    const { opening } = shell.workspace
    const result = await imports().undo(batchId)
    // It may have been paused, and nothing of it is left to wait for.
    await resumeLibraryQueue(opening!)
    return result
  })
}

/** What came from elsewhere may be a program: it is shown in its folder, and the user decides. */
export async function openDocument(path: string, opener: Needs['opener']) {
  // `openPath` answers null on success, so null becomes true and anything else false.
  if (!mayStartProgram(path)) return (await opener.openPath(path)) === null
  await opener.revealFile(path)
  return true
}
