/*
 * Follows a folder of eight files through review, import, search, use in a conversation and undo.
 * The files are chosen so that each kind of outcome occurs: new items, a duplicate, exceptions and
 * a document that can't be read. The window does the importing, while the library is also queried
 * directly to see what arrived. The conversation is added only after the import, because its links
 * need the ids the items got there.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { libraryQuerySchema } from '../src/shared/records/library.ts'
import { makePdf } from './documents/makePdf.ts'
import { AnsweredConversations } from './support/AnsweredConversations.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { makeRun } from './support/conversations.ts'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'
import { writeAll } from './support/writeAll.ts'

test('a folder is reviewed, brought in and found, and taken back', async () => {
  const home = await makeHome()
  const source = join(home, 'Old files')
  await writeAll(source, {
    'Harbor/lease.pdf': makePdf(['The lease ends in March']),
    'Harbor/copy of lease.pdf': makePdf(['The lease ends in March']),
    'Harbor/minutes.docx': 'Cut off by a full disk',
    'Harbor/What now?.txt': 'Ask Miriam about the quay',
    'passwords/credentials.txt': 'hunter2',
    'notes.gdoc': '{}',
    'vault/People/Miriam.md': 'Knows the [lease](../../Harbor/lease.pdf).',
    'vault/Now.md': 'Busy.',
  })
  // The choice of a folder is answered with the prepared path, so no system dialog has to be
  // operated.
  const conversations = new AnsweredConversations()
  const answers = { ...conversations.answers, 'library.chooseSource': { path: source } }
  const table = new AnswerTable(answers)
  const { page, invoke, reload } = await openWorkspaceWindow(home, { table })
  const button = (name: string) => page.getByRole('button', { name })
  await page.getByRole('link', { name: 'Memory', exact: true }).click()
  await page.getByRole('link', { name: 'Import', exact: true }).click()
  await button('Choose folder').click()
  // Eight files make five new items, one duplicate, since both PDFs have the same content, and two
  // exceptions, the credentials among them.
  await page.getByRole('dialog').getByText('5 new items').first().waitFor()
  expect(await findAccessProblems(page)).toEqual([])
  // Taking in one exception raises the count from 5 to 6. Escape closes the review without
  // importing, and Enter, sent to whatever has the focus, must open it again. The count is then
  // back at 5, so the inclusion wasn't kept.
  await button('Include anyway').click()
  await button('Import 6 items').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.keyboard.press('Enter')
  await button('Import 5 items').click()
  await page.getByText('Completed · 5 added · 1 duplicates').waitFor()
  expect(await findAccessProblems(page)).toEqual([])

  const find = (text: string) => invoke('library.query', libraryQuerySchema.parse({ text }))
  await expect.poll(async () => (await find('quay')).total).toBe(1)
  // Two files hold this sentence, but the duplicate didn't become an item of its own. Text becomes
  // searchable some time after the import, hence the polling.
  await expect.poll(async () => (await find('march')).total).toBe(1)
  const [lease] = (await find('march')).items
  const { itemId } = lease!
  const [minutes] = (await find('minutes')).items
  const links = `[[library:${itemId}|the lease]] and [[library:${minutes!.itemId}|the minutes]]`
  const shown = `It ends in March, see ${links}.`
  const run = makeRun('lease', [
    { type: 'user', text: 'When does the lease end?' },
    { type: 'assistant', text: shown, partial: false },
    { type: 'completed', sessionId: null },
  ])
  conversations.add('Harbor', [run])
  // The conversation was added behind the window's back, and the reload makes it show up there.
  await reload()
  await button('Read Harbor').click()
  await page.getByText('the lease', { exact: true }).click()
  await page.getByRole('img', { name: 'Page 1 of 1' }).waitFor()
  const extraction = async () => (await find('minutes')).items[0]!.extractionStatus
  // The failure has to be settled before the link is opened. Until then the preview would say that
  // it is still being prepared, as it does again after the retry below.
  await expect.poll(extraction).toBe('failed')
  await page.getByText('the minutes', { exact: true }).click()
  await page.getByText('A text preview is not available').waitFor()
  await button('Try again').last().click()
  await page.getByText('still being prepared').waitFor()

  await page.getByRole('link', { name: 'Memory', exact: true }).click()
  await page.getByRole('link', { name: 'Import', exact: true }).click()
  await button('2 exceptions').click()
  await page.getByText('passwords/credentials.txt').waitFor()
  await page.keyboard.press('Escape')
  await button('Undo import').click()
  await page.getByText('Undone ·').waitFor()
  expect((await find('')).total).toBe(0)
})
