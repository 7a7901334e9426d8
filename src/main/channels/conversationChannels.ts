/*
 * Lets the window list, read, arrange and export the conversations of the open workspace. Requests
 * take the workspace id at the moment they arrive and pass it on to the lists, the organizer, the
 * history or the transfers. Lists and exports can be cancelled by the operation id that came with
 * them, and one export runs at a time.
 */
import { CancellableQueries } from '../../conversations/lists/CancellableQueries.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import type { RegisterChannel } from './registerChannel.ts'

export function registerConversationChannels(
  register: RegisterChannel,
  { shell, desktop, conversations, maker }: ApplicationServices,
) {
  const workspaceId = () => shell.workspace.requireWorkspaceId()

  // Shared by the list and the sidebar, so `cancelQuery` reaches both. Exports have an instance of
  // their own, so an id sent to cancel a list can't stop an export.
  const queries = new CancellableQueries()
  register('runtime.conversations.list', ({ operationId, ...request }) =>
    queries.runCancellableQuery(operationId, (signal) =>
      conversations.lists.listConversations(workspaceId(), request, signal),
    ),
  )
  register('runtime.conversations.sidebar', ({ operationId, ...request }) =>
    queries.runCancellableQuery(operationId, (signal) =>
      conversations.lists.listSidebarConversations(workspaceId(), request, signal),
    ),
  )
  register('runtime.conversations.cancelQuery', ({ operationId }) => ({
    cancelled: queries.cancel(operationId),
  }))
  register('runtime.conversations.promptHistory', async ({ limit }) => ({
    items: await conversations.history.read(workspaceId(), limit),
  }))
  register('runtime.conversations.read', async ({ conversationId, page }) => {
    const read = await conversations.lists.readConversationPage(workspaceId(), conversationId, page)
    // Use is recorded when the user has been shown a finished answer: a page read without
    // `markRead`, or one without a `completed` event, doesn't count.
    if (page.markRead && read.events.some(({ type }) => type === 'completed')) {
      maker.recordUsageEvent({
        name: 'result.viewed',
        feature: 'conversations',
        mode: 'interactive',
      })
    }
    return read
  })

  register('runtime.conversations.readState', ({ conversationId, read }) =>
    conversations.organizer.setRead(workspaceId(), conversationId, read),
  )
  register('runtime.conversations.rename', ({ conversationId, title }) =>
    conversations.organizer.rename(workspaceId(), conversationId, title),
  )
  register('runtime.conversations.pin', ({ conversationId, pinned }) =>
    conversations.organizer.pin(workspaceId(), conversationId, pinned),
  )
  register('runtime.conversations.archive', ({ conversationId, archived }) =>
    conversations.organizer.archive(workspaceId(), conversationId, archived),
  )
  register('runtime.conversations.trash', ({ conversationId }) =>
    conversations.organizer.trash(workspaceId(), conversationId),
  )
  register('runtime.conversations.restore', ({ conversationId }) =>
    conversations.organizer.restore(workspaceId(), conversationId),
  )
  register('runtime.conversations.emptyTrash', async () => ({
    deletedCount: await conversations.organizer.emptyConversationTrash(workspaceId()),
  }))

  const exports = new CancellableQueries()
  // One flag for the whole process, whichever workspace the export belongs to.
  let isExporting = false
  register('runtime.conversations.exportCatalog', () =>
    conversations.transfers.catalog(workspaceId()),
  )
  register('runtime.conversations.export', async ({ operationId, selection }) => {
    // Taken before the dialog opens: if the workspace changes while the user picks a file, the
    // export still is of the one it was asked for.
    const id = workspaceId()
    // Nothing is awaited between this check and setting the flag, so two requests can't both get
    // past it.
    if (isExporting) {
      throw new ProductError('conflict', 'Wait for the current conversation export to finish.')
    }
    isExporting = true
    try {
      return await exports.runCancellableQuery(operationId, async (signal) => {
        const today = new Date().toISOString().slice(0, 10)
        const path = await desktop.dialogs.save({
          title: 'Export conversations',
          defaultPath: `Tavrin-conversations-${today}.tav-conversations`,
          filters: [{ name: 'Tavrin conversations', extensions: ['tav-conversations'] }],
        })
        // A cancel that comes while the dialog is open takes effect here, after it closes. It then
        // gives null, just as a dialog closed without a choice does, and no file is written.
        return path === null || signal.aborted
          ? null
          : conversations.transfers.export(id, path, selection, signal)
      })
    } finally {
      // Runs after a failure or a cancel too; otherwise one failed export would block all later
      // ones until a restart.
      isExporting = false
    }
  })
  register('runtime.conversations.cancelExport', ({ operationId }) => ({
    cancelled: exports.cancel(operationId),
  }))
}
