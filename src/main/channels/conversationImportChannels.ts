/*
 * Brings conversations from other sources into the open workspace. The catalog answers what there
 * is to import, and the coordinator refreshes sources, takes chosen files, applies imports and
 * undoes them. Changes that can touch existing histories run inside `runHistoryChange`. Finished
 * imports are then reported as usage events, which for a batch are worked out from its receipt.
 */
import { runHistoryChange } from '../../conversations/transfer/runHistoryChange.ts'
import type { OpenDialogOptions } from '../../platform/Desktop.ts'
import type { ImportReceipt } from '../../shared/records/conversationImports.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import type { RegisterChannel } from './registerChannel.ts'

const feature = { feature: 'conversations.import', mode: 'interactive' } as const

export function registerConversationImportChannels(
  register: RegisterChannel,
  { shell, desktop, conversations, conversationImports, maker }: ApplicationServices,
) {
  const workspaceId = () => shell.workspace.requireWorkspaceId()

  register('runtime.conversationImports.sources', () => conversationImports.catalog.listSources())
  register('runtime.conversationImports.containers', ({ sourceId }) =>
    conversationImports.catalog.listContainers(workspaceId(), sourceId),
  )
  register('runtime.conversationImports.refresh', ({ sourceId }) =>
    conversationImports.coordinator.refresh(workspaceId(), sourceId),
  )
  register('runtime.conversationImports.list', (query) =>
    conversationImports.catalog.list(workspaceId(), query),
  )
  register('runtime.conversationImports.preview', ({ sourceId, externalConversationId }) =>
    conversationImports.catalog.preview(workspaceId(), sourceId, externalConversationId),
  )
  register('runtime.conversationImports.resolveLocator', (locator) =>
    conversationImports.catalog.resolveLocator(workspaceId(), locator),
  )

  const chooseFile = async (sourceId: string, dialog: Omit<OpenDialogOptions, 'choose'>) => {
    // Read before the dialog opens, so the file goes to the workspace in which the user asked for
    // it, and without a workspace no dialog appears.
    const id = workspaceId()
    const paths = await desktop.dialogs.open({ choose: 'files', ...dialog })
    // Null tells the page that the dialog was closed without a choice.
    return paths?.[0] ? conversationImports.coordinator.selectFile(id, sourceId, paths[0]) : null
  }
  register('runtime.conversationImports.chooseTavExport', () =>
    chooseFile('tav-export', {
      title: 'Choose a Tavrin conversation export',
      filters: [{ name: 'Tavrin conversations', extensions: ['tav-conversations'] }],
    }),
  )
  register('runtime.conversationImports.chooseExport', () =>
    chooseFile('chatgpt-export', {
      title: 'Choose your ChatGPT data export',
      filters: [{ name: 'ChatGPT export', extensions: ['zip', 'json'] }],
    }),
  )

  /** A bundle can add to histories that the user is just going on with. */
  const importFrom = <T>(sourceId: string, id: string, work: () => Promise<T>) =>
    sourceId === 'tav-export' ? runHistoryChange(conversations, id, work) : work()
  register('runtime.conversationImports.apply', async ({ sourceId, externalConversationId }) => {
    const id = workspaceId()
    const result = await importFrom(sourceId, id, () =>
      conversationImports.coordinator.apply(id, sourceId, externalConversationId),
    )
    // Importing the same conversation again brings no new result, but it still went well: the
    // first import records two events, a repeat just the outcome below.
    if (!result.alreadyImported) maker.recordUsageEvent({ name: 'result.completed', ...feature })
    maker.recordUsageEvent({ name: 'feature.outcome', ...feature, outcome: 'completed' })
    return result
  })
  register('runtime.conversationImports.applyBatch', async (selection) => {
    const id = workspaceId()
    // The id is passed along instead of being read again inside, so the history change and the
    // batch are sure to mean the same workspace.
    const receipt = await importFrom(selection.sourceId, id, () =>
      conversationImports.coordinator.applyBatch(id, selection),
    )
    for (const event of usageEventsOf(receipt)) maker.recordUsageEvent(event)
    return receipt
  })
  register('runtime.conversationImports.cancelBatch', ({ batchId }) => {
    conversationImports.coordinator.cancel(batchId)
    return { cancelled: true }
  })
  register('runtime.conversationImports.undoBatch', ({ batchId }) => {
    const id = workspaceId()
    // The request names a batch and not its source, so unlike `apply` this can't make an exception
    // for sources other than `tav-export`.
    return runHistoryChange(conversations, id, () =>
      conversationImports.coordinator.undoBatch(id, batchId),
    )
  })
  register('runtime.conversationImports.activity', () =>
    conversationImports.coordinator.listActivity(workspaceId()),
  )
}

/**
 * Sums up a batch in at most two events, however many conversations it had. With 3 imported, 1
 * updated and 2 failed, `doneCount` is 4 and `badCount` is 2: that gives `result.completed` and a
 * `partial` outcome.
 */
function usageEventsOf(receipt: ImportReceipt) {
  const doneCount = receipt.importedCount + receipt.updatedCount
  const badCount = receipt.failedCount + receipt.incompatibleCount
  const done = { name: 'result.completed', ...feature } as const
  const outcome = { name: 'feature.outcome', ...feature } as const
  const events = doneCount > 0 ? [done] : []
  // Whoever cancels a batch says nothing of how it went.
  if (badCount === 0 && receipt.cancelledCount > 0) return events
  // A batch in which everything was already current gets here with no `done` event, and still
  // counts as completed.
  if (badCount === 0) return [...events, { ...outcome, outcome: 'completed' as const }]
  // Conversations that were already current count in favour: 5 current and 1 failed make
  // `partial`, 1 failed alone makes `failed`. A cancelled batch with failures is judged here as
  // well.
  const isPartial = doneCount + receipt.currentCount > 0
  const failure = 'invalid-output' as const
  return [...events, { ...outcome, outcome: isPartial ? 'partial' : 'failed', failure } as const]
}
