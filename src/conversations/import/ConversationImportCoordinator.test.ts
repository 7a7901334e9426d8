/*
 * Runs the import coordinator together with a real importer, catalog and receipt store: applying
 * batches, following a source that grows, undoing, cancelling and waiting. openImports wires these
 * parts to one conversation store, and openCodex adds helpers that write sessions, select them and
 * read the results back. A typical test writes some exchanges, applies them, compares import
 * states or message counts, then undoes and compares again. One exchange is a question and an
 * answer, so two exchanges show up as four messages. The helper write also refreshes the source,
 * which is refused while a batch is running.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeConversations } from '../../../test/imports/makeConversations.ts'
import { writeCodexSessions } from '../../../test/imports/writeCodexSessions.ts'
import { makeConversationStores } from '../../../test/support/makeConversationStores.ts'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { makeTransferRecord } from '../../../test/support/makeTransferRecord.ts'
import { createImportSource } from '../../conversation-import-worker/createImportSource.ts'
import { buildImportPreview } from '../../shared/conversations/buildImportPreview.ts'
import { isMessageEvent } from '../../shared/conversations/messageEvents.ts'
import { ConversationBundleFile } from '../../shared/node/conversations/ConversationBundleFile.ts'
import {
  type ImportLifecycle,
  type ImportProgress,
  importCandidateQuerySchema,
} from '../../shared/records/conversationImports.ts'
import type { ConversationRecord } from '../../shared/records/conversations.ts'
import type { ConversationTransferRecord } from '../../shared/records/conversationTransfers.ts'
import { ConversationOperations } from '../ConversationOperations.ts'
import { fromTransferRecord } from '../transfer/transferRecords.ts'
import { ConversationImportCoordinator } from './ConversationImportCoordinator.ts'
import { ConversationImporter } from './ConversationImporter.ts'
import { ImportCatalog } from './ImportCatalog.ts'
import { ImportReceiptStore } from './ImportReceiptStore.ts'

const workspace = 'workspace'
/** Each with three exchanges, of which the source has fewer at first. */
const sample = makeConversations(3, { exchanges: 3 }).map((conversation) => ({
  ...conversation,
  folder: '/home/ana/Code/garden',
}))

test('what was imported follows its source, and each import can be taken back', async () => {
  const { write, apply, states, library, coordinator } = await openCodex()
  await write([2, 2, 2])
  const first = await apply()
  expect(first).toMatchObject({ importedCount: 3, failedCount: 0, undoAvailable: true })
  expect(await states()).toEqual(['current', 'current', 'current'])
  expect(await library()).toEqual([4, 4, 4])

  // The first source grows to three exchanges, the second stays as it was, and the third shrinks
  // to one, fewer than the two already imported.
  await write([3, 2, 1])
  // The shortened source is still listed as current. The attempt to import it finds the mismatch,
  // and the listing shows source-incompatible from then on.
  expect(await states()).toEqual(['source-newer', 'current', 'current'])
  const second = await apply()
  expect(second.items.map(({ operation, message }) => [operation, message])).toEqual([
    ['updated', 'Appended 2 newer messages'],
    ['current', 'Already imported and current'],
    ['incompatible', 'Source changed outside the safe append-only update boundary'],
  ])
  expect(await library()).toEqual([6, 4, 4])
  expect(await states()).toEqual(['current', 'current', 'source-incompatible'])

  // Of the three items just the first changed anything, so one conversation is restored, from 6
  // messages to 4, and none is trashed.
  expect(await coordinator.undoBatch(workspace, second.batchId)).toMatchObject({
    restoredCount: 1,
    trashedCount: 0,
  })
  expect(await library()).toEqual([4, 4, 4])
  // This batch created its conversations, so taking it back moves them to the trash instead of
  // shortening them.
  expect(await coordinator.undoBatch(workspace, first.batchId)).toMatchObject({ trashedCount: 3 })
  await expect(coordinator.undoBatch(workspace, first.batchId)).rejects.toThrow(
    'no longer be undone',
  )
  expect(await library()).toEqual([])
  expect(await states()).toEqual(['not-imported', 'not-imported', 'not-imported'])

  // Brought back from the trash, not made anew.
  const third = await apply()
  // The middle one counts as updated although it keeps its 4 messages, since it left the trash.
  // The last is still at odds with its shorter source, yet it is visible again too, with the 4
  // messages it had.
  expect(third.items.map(({ operation }) => operation)).toEqual([
    'updated',
    'updated',
    'incompatible',
  ])
  expect(await library()).toEqual([6, 4, 4])
  expect((await coordinator.listActivity(workspace)).map(({ batchId }) => batchId)).toEqual(
    [third, second, first].map(({ batchId }) => batchId),
  )
})

test('an answer that was still being written comes later, as a whole', async () => {
  const { write, apply, states, texts, coordinator } = await openCodex()
  // The second answer reads 'Half', as if the session were still going on while it is imported.
  await write([2], 'Half')
  await apply()
  const before = await texts()
  expect(before.at(-1)).toBe('Half')
  // Now the second answer is complete and a third exchange follows, so the update has to replace
  // 'Half' and not merely append after it.
  await write([3])
  expect(await states()).toEqual(['source-newer'])
  const { batchId, items } = await apply()
  expect(items).toMatchObject([{ operation: 'updated' }])
  // Six texts, questions and answers in turn. A leftover 'Half' or a doubled answer would break
  // the comparison.
  const whole = sample[0]!.exchanges.flatMap(({ question, answer }) => [question, answer])
  expect(await texts()).toEqual(whole)
  await coordinator.undoBatch(workspace, batchId)
  // The undo has to bring the partial answer back, not just cut off the third exchange.
  expect(await texts()).toEqual(before)
})

test('a conversation chosen twice is imported once, and goes back to what it was before', async () => {
  const { write, apply, library, coordinator, choose } = await openCodex()
  await write([1])
  const [id] = await choose()
  // The second choice finds the conversation that the first one made, and the id that the source
  // doesn't have fails without stopping the batch.
  const { batchId, items } = await apply([id!, id!, 'unknown'])
  expect(items.map(({ operation }) => operation)).toEqual(['imported', 'current', 'failed'])
  expect(await library()).toEqual([2])
  // Three items, but one changed conversation: undo counts conversations, not choices.
  expect(await coordinator.undoBatch(workspace, batchId)).toMatchObject({ trashedCount: 1 })
  expect(await library()).toEqual([])
})

test('what the user went on with since an update is not taken back', async () => {
  const { write, apply, coordinator, store } = await openCodex()
  await write([1])
  const { items } = await apply()
  await write([2])
  const { batchId } = await apply()
  const conversationId = items[0]!.conversationId!
  const { events } = fromTransferRecord(makeTransferRecord('More'), workspace)
  // Written straight to the store, past the coordinator, so that the statistics no longer match
  // those the batch noted when it ended.
  await store.appendEvents(workspace, conversationId, events)
  await store.updateMetadata(workspace, conversationId, { latestRunId: events[0]!.runId })
  await expect(coordinator.undoBatch(workspace, batchId)).rejects.toThrow(
    'A conversation changed after this import.',
  )

  // The source has grown as well, so both sides now continue differently after the second exchange
  // and nothing can simply be appended.
  await write([3])
  expect((await apply()).items[0]!.operation).toBe('incompatible')
})

test('a cancelled batch counts what it has done, and another one can wait for it', async () => {
  const { write, select, library, coordinator } = await openCodex()
  await write([1, 1, 1])
  const progress: ImportProgress[] = []
  // Cancels as soon as the first conversation is being read. The signal is looked at between
  // conversations, so that one is still finished.
  const remove = coordinator.onProgress((next) => {
    progress.push(next)
    if (next.phase === 'extracting') coordinator.cancel(next.batchId)
  })
  // Selected beforehand, because applyBatch marks the workspace as busy within the call itself.
  // The apply of openCodex awaits a listing first, so a second call could come before the mark.
  const selection = await select()
  const apply = (options?: { waits: boolean }) =>
    coordinator.applyBatch(workspace, selection, options)
  const running = apply()
  await expect(apply()).rejects.toThrow("Wait for this workspace's current import to finish.")
  await expect(coordinator.refresh(workspace, 'codex')).rejects.toThrow(
    'Wait for the current import',
  )
  const waiting = apply({ waits: true })
  expect(await running).toMatchObject({ importedCount: 1, cancelledCount: 2 })
  // The listener would cancel the waiting batch as well, so it has to go before that one starts
  // reading.
  remove()
  // The cancelled batch left its first conversation behind, which is now current. The two it
  // skipped are imported here.
  expect(await waiting).toMatchObject({ importedCount: 2, currentCount: 1 })
  expect(await library()).toEqual([2, 2, 2])
  // Skipped conversations report no progress of their own: after the first one is written, the
  // batch goes from 1 straight to its total of 3.
  expect(progress.slice(0, 4).map(({ phase, completed }) => [phase, completed])).toEqual([
    ['preparing', 0],
    ['extracting', 0],
    ['writing', 1],
    ['complete', 3],
  ])
})

test('a bundle adds to histories, and overwrites none', async () => {
  const { coordinator, catalog, store } = await openImports()
  // Each record meets another local state: a longer copy, a shorter one, a differing one, and none
  // at all.
  const records = [
    makeTransferRecord('same', 1),
    makeTransferRecord('longer', 3),
    makeTransferRecord('other', 1),
    makeTransferRecord('new', 1),
  ]
  const keep = async (record: ConversationTransferRecord) =>
    store.createRecord(fromTransferRecord(record, workspace))
  await keep(makeTransferRecord('same', 2))
  await keep(makeTransferRecord('longer', 1))
  // Without its first two events the local copy is not a beginning of the bundled history, nor the
  // bundled one a beginning of it, so neither can extend the other.
  await keep({ ...records[2]!, events: records[2]!.events.slice(2) })

  const path = join(await makeTestFolder(), 'some.tav-conversations')
  const each = async function* () {
    yield* records
  }
  await new ConversationBundleFile().write(path, 'elsewhere', each())
  const { items } = await coordinator.selectFile(workspace, 'tav-export', path)
  const { containerId } = items[0]!
  // In a bundle the identity of a record serves as its external id.
  const selections = records.map(({ identity }) => ({
    externalConversationId: identity,
    lifecycle: 'preserve' as const,
  }))
  const selection = { sourceId: 'tav-export', containerId, selections }
  const receipt = await coordinator.applyBatch(workspace, selection)
  expect(receipt.items.map(({ message }) => message)).toEqual([
    'Already present; no duplicate was created.',
    'Added newer history without overwriting existing messages.',
    'Both copies have different history. Neither was overwritten.',
    'Imported Tavrin conversation.',
  ])
  const counts = async () =>
    Object.fromEntries(
      (await store.listDescriptors(workspace))
        .filter(({ metadata }) => !metadata.trashedAt)
        .map(({ metadata, statistics }) => [metadata.title, statistics.messageCount]),
    )
  // Two conversations have changed: 'longer' went from 2 messages to 6, and 'new' from nothing to
  // 2. 'same' keeps its 4, though the bundle has just 2 of them.
  expect(await counts()).toEqual({ same: 4, longer: 6, other: 1, new: 2 })
  const preview = await catalog.preview(workspace, 'tav-export', records[1]!.identity)
  expect(preview.updateCompatibility).toBe('current')

  await coordinator.undoBatch(workspace, receipt.batchId)
  // 'longer' is back at 2 messages, and 'new' is in the trash, which counts leaves out.
  expect(await counts()).toEqual({ same: 4, longer: 2, other: 1 })
})

test('an update keeps the time of the first import, and the user decides what is archived', async () => {
  const { write, apply, store } = await openCodex()
  await write([1])
  await apply(undefined, 'archived')
  const [before] = await store.listMetadata(workspace)
  // The source has to grow, so that the second import is a real update: the message count goes
  // from 2 to 4.
  await write([2])
  await apply(undefined, 'active')
  const [after] = await store.listMetadata(workspace)
  expect(before).toMatchObject({
    archivedAt: expect.any(String),
    importOrigin: { sourceId: 'codex' },
  })
  // The lifecycle chosen for the update takes effect on a conversation that exists already, while
  // importedAt must stay the one read before it.
  expect(after).toMatchObject({
    archivedAt: null,
    importOrigin: { importedAt: before!.importOrigin!.importedAt, importedMessageCount: 4 },
  })
})

/** Imports from Codex, whose conversations a test writes with so many exchanges each. */
async function openCodex() {
  const root = await makeTestFolder()
  const imports = await openImports(root)
  const { coordinator, catalog, store } = imports
  // The sample conversations share one folder, so the first container holds whatever a test has
  // written. It is looked up anew on each call and needs at least one written conversation.
  const container = async () => (await catalog.listContainers(workspace, 'codex')).items[0]!
  const list = async () => {
    const { containerId } = await container()
    const query = { sourceId: 'codex', containerId, scope: 'all' }
    return (await catalog.list(workspace, importCandidateQuerySchema.parse(query))).items
  }
  const choose = async () => (await list()).map((item) => item.externalConversationId)
  // Without ids, everything listed is selected. A test passes its own to choose one twice or to
  // name one that doesn't exist.
  const select = async (ids?: string[], lifecycle: ImportLifecycle = 'preserve') => ({
    sourceId: 'codex',
    containerId: (await container()).containerId,
    selections: (ids ?? (await choose())).map((externalConversationId) => ({
      externalConversationId,
      lifecycle,
    })),
  })
  return {
    ...imports,
    choose,
    select,
    /** @param lastAnswer As far as it is written, where it still is. */
    async write(exchangeCounts: number[], lastAnswer?: string) {
      // A count takes that many exchanges from the start of the sample: [3, 1] gives the first
      // conversation three and the second one. A lastAnswer replaces the answer at position count
      // - 1, and without it the spread adds nothing.
      const conversations = exchangeCounts.map((count, index) => ({
        ...sample[index]!,
        exchanges: sample[index]!.exchanges.slice(0, count).map((exchange, position) => ({
          ...exchange,
          ...(lastAnswer && position === count - 1 && { answer: lastAnswer }),
        })),
      }))
      await writeCodexSessions(root, conversations, 'current')
      // The source has to read the folder again before the new sessions can show up in a listing.
      await coordinator.refresh(workspace, 'codex')
    },
    async apply(ids?: string[], lifecycle?: ImportLifecycle) {
      return coordinator.applyBatch(workspace, await select(ids, lifecycle))
    },
    states: async () => (await list()).map(({ importState }) => importState),
    /** What was said in the only conversation. */
    async texts() {
      // Takes the first record, so it fits tests with a single conversation.
      const [{ conversationId }] = (await store.listMetadata(workspace)) as [ConversationRecord]
      const { events } = (await store.load(workspace, conversationId))!
      return events.filter(isMessageEvent).map(({ text }) => text)
    },
    /** How many messages the conversations have that the user sees, the first one first. */
    library: async () =>
      (await store.listDescriptors(workspace))
        .filter(({ metadata }) => !metadata.trashedAt)
        .sort((a, b) => a.metadata.title.localeCompare(b.metadata.title))
        .map(({ statistics }) => statistics.messageCount),
  }
}

/** Everything as in the application, but the sources are read in this process. */
async function openImports(codexRoot: string | null = null) {
  const { store, userData } = await makeConversationStores()
  const sources = ['codex', 'tav-export'].map((sourceId) => {
    // The export source starts without a root and gets its file later through selectFile.
    const root = sourceId === 'codex' ? codexRoot : null
    const source = createImportSource({ sourceId, root, metadataPath: null })
    // Built from the same extraction that an import uses, so a preview and an import see the same
    // messages.
    const preview = async (id: string) => buildImportPreview(await source.extract(id))
    return Object.assign(source, { sourceId, displayName: sourceId, preview })
  })
  // The catalog and the coordinator share this importer and the store, so the states that are
  // listed reflect what a batch has just written.
  const importer = new ConversationImporter({ store, operations: new ConversationOperations() })
  const catalog = new ImportCatalog({ sources, store, importer })
  const receipts = new ImportReceiptStore(join(userData, 'receipts'))
  const coordinator = new ConversationImportCoordinator({ catalog, importer, store, receipts })
  return { store, catalog, coordinator }
}
