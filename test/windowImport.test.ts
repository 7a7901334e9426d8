/*
 * Imports conversations through the settings page of a workspace window. The first test runs
 * against source files on disk and a separate reader process. The other two use an `AnswerTable`,
 * whose answers they hold back to bring about a certain order: a late collection, and a batch
 * still under way while the user is elsewhere. All of them enter by `openImport`, and the counts
 * on screen or in the store show what was taken in.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { ImportCandidate, ImportReceipt } from '../src/shared/records/conversationImports.ts'
import { makeConversations } from './imports/makeConversations.ts'
import { sampleSources } from './imports/sampleSources.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { findProcesses } from './support/findProcesses.ts'
import { collectionAnswers, importSource, makeCollection } from './support/importCollections.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'
import { startKeyStore } from './support/startKeyStore.ts'
import { startSessionBus } from './support/startSessionBus.ts'

async function openImport(page: Page) {
  await page.getByRole('navigation').getByRole('link', { name: 'Settings' }).click()
  await page.locator('summary', { hasText: 'Conversation history' }).click()
  await page.getByRole('button', { name: 'Import conversations' }).click()
}

test('250 conversations come in from two sources; one import is cancelled and taken back', async () => {
  const home = await makeHome()
  const bus = await startSessionBus()
  await startKeyStore(bus)
  const write = (sourceId: string, count: number, from: number) => {
    const source = sampleSources.find(
      (sample) => sample.sourceId === sourceId && sample.generation === 'current',
    )
    const folder = '/home/ana/Code/garden'
    // One folder for all puts them into the same collection, `garden`, in either source. These
    // facts come last in the spread and so replace whatever the made conversations say.
    const facts = { folder, isArchived: false }
    const conversations = makeConversations(count, { from }).map((one) => ({ ...one, ...facts }))
    return source!.write(home, conversations)
  }
  await write('codex', 130, 0)
  // Numbering from 200 keeps these clear of the first source, which uses 0 to 129.
  await write('claude-code', 120, 200)
  const { page, invoke } = await openWorkspaceWindow(home, { bus })
  const button = (name: string | RegExp) => page.getByRole('button', { name })
  // Only the total is of interest, so a single conversation is asked for.
  const stored = async () => (await invoke('runtime.conversations.list', { limit: 1 })).total
  const importAll = async (source: string, count: number) => {
    await button(source).click()
    await button(/garden/).click()
    await page.getByRole('combobox', { name: 'Conversation lifecycle' }).click()
    await page.getByRole('option', { name: 'All' }).click()
    const list = page.getByRole('list', { name: 'Conversations' })
    // Fifty more come with each press, and `aria-setsize` tells how many are listed. For 130 the
    // loop waits for 50 and 100, pressing after each, and the line after it waits for 130. Without
    // these waits a press could come before the last part has arrived, and `Select all` could miss
    // some.
    for (let listed = 50; listed < count; listed += 50) {
      await list.locator(`li[aria-setsize="${listed}"]`).first().waitFor()
      await button('Load 50 more').click()
    }
    await list.locator(`li[aria-setsize="${count}"]`).first().waitFor()
    await page.getByLabel('Select all').check()
    await page.getByText(`${count} conversations`).waitFor()
    await button('Import or update').click()
  }

  await openImport(page)
  await importAll('Codex sessions', 130)
  await page.getByText('130 imported · 0 updated · 0 current · 0 need attention').waitFor()
  expect(await findAccessProblems(page)).toEqual([])
  await button('Collections').click()

  await importAll('Claude Code', 120)
  // More than 130 means that the second import has begun to store. The short interval leaves a
  // good part of its 120 conversations still to come.
  await expect.poll(stored, { interval: 20 }).toBeGreaterThan(130)
  // Otherwise it could be done before the press.
  const [reader] = findProcesses(home, 'Tavrin Conversation Import')
  // While the reader is stopped it cannot deliver the rest, so the press on Cancel falls in the
  // middle of the import. It has to run again afterwards for the batch to come to its end.
  process.kill(reader!, 'SIGSTOP')
  await button('Cancel').click()
  process.kill(reader!, 'SIGCONT')
  await page.getByText('Batch complete').waitFor()
  expect(await stored()).toBeLessThan(250)
  await button('Undo batch').click()
  await button('Undo batch').waitFor({ state: 'detached' })
  // The undo takes back what the cancelled batch had stored and leaves the 130 of the first source
  // alone.
  expect(await stored()).toBe(130)

  await button('Collections').click()
  // The `s` flag lets the dot match line breaks as well, since the name and the count may stand on
  // different lines.
  await button(/garden.*Imported\s*0/s).waitFor()
  await importAll('Claude Code', 120)
  await button('Undo batch').waitFor()
  // What was undone can be imported again in full: 130 and 120 make 250.
  expect(await stored()).toBe(250)
})

const time = '2026-05-01T08:00:00Z'
/**
 * The collection's name is part of the title, so a conversation shown under the wrong collection
 * can be recognized.
 */
const makeCandidate = (containerId: string): ImportCandidate => ({
  sourceId: 'codex',
  containerId,
  externalConversationId: `in ${containerId}`,
  title: `Talk in ${containerId}`,
  sourceWorkspaceLabel: containerId,
  createdAt: time,
  lastActivityAt: time,
  archived: false,
  importedConversationId: null,
  importState: 'not-imported',
})

test('a slow collection never shows its conversations under the name of another one', async () => {
  const items = ['Slow', 'Quick'].map(makeCollection)
  let answerSlow = () => {}
  const table = new AnswerTable({
    ...collectionAnswers(items),
    'runtime.conversationImports.list': async ({ containerId = '' }) => {
      // Only the request for `Slow` waits, and its resolver is kept outside. The button for it may
      // be used only once the request has been made, or `answerSlow` would still be the empty
      // function.
      if (containerId === 'Slow') await new Promise<void>((resolve) => (answerSlow = resolve))
      const container = makeCollection(containerId)
      return {
        source: importSource,
        container,
        items: [makeCandidate(containerId)],
        total: 1,
        nextCursor: null,
      }
    },
  })
  const { page } = await openWorkspaceWindow(await makeHome(), { table })
  await openImport(page)
  await page.getByRole('button', { name: /Slow/ }).click()
  await page.getByText('Cataloging this collection…').waitFor()
  await page.getByRole('button', { name: 'Collections' }).click()
  await page.getByRole('button', { name: /Quick/ }).click()
  await page.getByRole('button', { name: 'Talk in Quick' }).waitFor()
  // The late answer comes when the other collection is already on screen. `Select all` must then
  // count one conversation, not two.
  answerSlow()
  await page.getByRole('button', { name: 'Talk in Quick' }).click()
  await page.getByLabel('Select all').check()
  await page.getByText('1 conversation', { exact: true }).waitFor()
  expect(await page.getByText('Talk in Slow').count()).toBe(0)
})

test('an import of several batches stays one, also for whoever has been elsewhere', async () => {
  const container = { ...makeCollection('Garden'), eligibleConversationCount: 150 }
  const candidates = Array.from({ length: 150 }, (_, number) => ({
    ...makeCandidate('Garden'),
    externalConversationId: `talk ${number}`,
  }))
  // Each batch leaves its resolver here, so it stays under way until the test hands it a receipt,
  // and the length tells how many were sent.
  const batches: ((receipt: ImportReceipt) => void)[] = []
  const table = new AnswerTable({
    ...collectionAnswers([container]),
    'runtime.conversationImports.list': ({ cursor }) => {
      // `Number(null)` is 0, so a null cursor begins at the start. The parts begin at 0, 50 and
      // 100, and the last has no cursor after it.
      const start = Number(cursor)
      const nextCursor = start < 100 ? `${start + 50}` : null
      const items = candidates.slice(start, start + 50)
      return { source: importSource, container, items, total: 150, nextCursor }
    },
    'runtime.conversationImports.applyBatch': () =>
      new Promise<ImportReceipt>((resolve) => batches.push(resolve)),
    'runtime.conversationImports.cancelBatch': { cancelled: true },
  })
  const { page } = await openWorkspaceWindow(await makeHome(), { table })
  const button = (name: string | RegExp) => page.getByRole('button', { name })
  await openImport(page)
  await button(/Garden/).click()
  await button('Load 50 more').click()
  await page.locator('li[aria-setsize="100"]').first().waitFor()
  await button('Load 50 more').click()
  await page.locator('li[aria-setsize="150"]').first().waitFor()
  await page.getByLabel('Select all').check()
  await button('Import or update').click()
  // The import is left while its first batch is unanswered. On return it must still be there,
  // counted against all 150 and not against that batch.
  await page.getByRole('link', { name: 'Memory', exact: true }).click()
  await button('Cancel').waitFor({ state: 'detached' })
  await openImport(page)
  await page.getByText('0/150').waitFor()
  await button('Cancel').click()

  // It was too late to stop any of the first hundred.
  const items = candidates.slice(0, 100).map(({ externalConversationId }) => ({
    externalConversationId,
    conversationId: externalConversationId,
    operation: 'imported' as const,
    messageCount: 1,
    message: 'Imported.',
  }))
  // The receipt arrives after Cancel and reports a hundred imported conversations, which the
  // summary must still count.
  batches[0]!({
    batchId: 'first',
    sourceId: 'codex',
    containerId: 'Garden',
    startedAt: time,
    completedAt: time,
    importedCount: 100,
    updatedCount: 0,
    currentCount: 0,
    incompatibleCount: 0,
    failedCount: 0,
    cancelledCount: 0,
    undoAvailable: true,
    undoneAt: null,
    items,
  })
  await page.getByText('100 imported · 0 updated · 0 current · 0 need attention').waitFor()
  // The remaining 50 would have been a second batch. After the cancellation it must not be sent.
  expect(batches).toHaveLength(1)
})
