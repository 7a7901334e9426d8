/*
 * Drives the memory pages of a workspace window through Playwright while the test writes, appends
 * to and removes files in the vault beneath it. Every test makes a home of its own, so nothing
 * carries over between them. The second one swaps single answers of an `AnswerTable` to hold back
 * or break the listing of documents, and the others work on the files themselves. In the last one
 * a single draft passes through outside changes, a refused save, two undos and a deletion; each
 * step starts from the file and the drawer as the step before left them, so their order matters.
 */
import { appendFile, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { ProductError } from '../src/shared/errors/ProductError.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'

test('the memory says which files it cannot show', async () => {
  const home = await makeHome()
  const { page } = await openWorkspaceWindow(home)
  const notes = join(home, 'Harbor/vault/Notes')
  await page.getByRole('link', { name: 'Memory' }).click()
  // The page is open before either file exists, so the notice has to come from a change on disk,
  // without a reload. The two names differ in case alone.
  await writeFile(join(notes, 'Plan.md'), 'One')
  await writeFile(join(notes, 'plan.md'), 'Another')
  const notice = page.getByRole('status').filter({ hasText: '“Notes/Plan.md” and “Notes/plan.md”' })
  await notice.waitFor()
  await notice.getByRole('button', { name: 'Dismiss' }).click()
  await notice.waitFor({ state: 'detached' })
})

test('a document opens before all others are listed, to which its links then lead', async () => {
  const table = new AnswerTable()
  const { page, invoke, reload } = await openWorkspaceWindow(await makeHome(), { table })
  await invoke('memory.create', { kind: 'note', title: 'Depot', markdown: 'In the north.' })
  await invoke('memory.create', { kind: 'note', title: 'Lease', markdown: 'For the [[Depot]].' })
  const documents = await invoke('memory.list', {})
  // A no-op until the promise below is made. Its executor runs synchronously, so from then on
  // `list` is the resolver, and calling it lets the held listing go.
  let list = () => {}
  const listing = new Promise<void>((resolve) => {
    list = resolve
  })
  // A request for one kind gets an empty list at once, while the one for all documents hangs until
  // `list()` is called. What it then yields was fetched above, before this answer took over.
  table.answers['memory.list'] = ({ kind }) => (kind ? [] : listing.then(() => documents))
  await reload()
  await page.getByRole('link', { name: 'Memory' }).waitFor()

  await page.keyboard.press('Control+k')
  await page.keyboard.type('lease')
  await page.keyboard.press('Enter')
  const drawer = (name: string) => page.getByRole('complementary', { name })
  // The listing still hangs here, so the drawer has to show the text of "Lease" without it. The
  // press on the link comes before `list()`, and the drawer of "Depot" is awaited after it.
  await drawer('Lease').getByText('Depot').click()
  list()
  await drawer('Depot').getByText('In the north.').waitFor()

  // While they can't be listed, no draft is said to have lost its document.
  await page.getByRole('button', { name: 'Edit memory' }).click()
  await page.getByRole('textbox', { name: 'Memory text' }).pressSequentially('Mine. ')
  // The full listing now fails instead of waiting, so the document of the draft typed above is
  // missing from what the page knows, though nobody deleted it.
  table.answers['memory.list'] = ({ kind }) => {
    if (kind) return []
    throw new ProductError('conflict', 'The disk is busy.')
  }
  await page.keyboard.press('Escape')
  await reload()
  await page.getByRole('link', { name: 'Memory' }).click()
  await page.getByText('The disk is busy.').waitFor()
  // `count()` doesn't wait. The error is awaited first, since a count of zero on a page that is
  // still loading would prove nothing.
  expect(await page.getByText('was deleted while you were writing').count()).toBe(0)
})

test('a draft outlives whatever happens to its document', async () => {
  const home = await makeHome()
  const { page, invoke, reload } = await openWorkspaceWindow(home)
  const file = join(home, 'Harbor/vault/Notes/Lease.md')
  // Takes what follows the last `---` line, so that the frontmatter drops out. A file that has no
  // such line comes back whole, as the ones written by hand here do.
  const body = async () => (await readFile(file, 'utf8')).split('---\n').at(-1)!.trim()
  await writeFile(file, '# Lease\n\nIt ends in May.')
  // Two empty patterns match any two notes, so this checks the number alone. The file was written
  // past the window, which has to have noticed it before the reload.
  await expect.poll(() => invoke('memory.list', { kind: 'note' })).toMatchObject([{}, {}])
  await reload()

  const button = (name: string) => page.getByRole('button', { name })
  const editor = page.getByRole('textbox', { name: 'Memory text' })
  const lease = page.getByRole('list', { name: 'Notes' }).getByRole('button', { name: 'Lease' })
  const changed = page.getByText('This memory was changed outside while you were writing')
  await page.getByRole('link', { name: 'Memory', exact: true }).click()
  await page.getByRole('link', { name: 'Notes' }).click()
  await lease.click()
  await button('Edit memory').click()
  await editor.pressSequentially('Mine. ')

  // Escape leaves the editor, and then the drawer.
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await button('Edit memory').waitFor({ state: 'detached' })
  await lease.getByText('Unsaved draft').waitFor()
  await reload()
  await lease.getByText('Unsaved draft').waitFor()
  await lease.click()
  await button('Edit memory').click()
  await editor.getByText('Mine. It ends in May.').waitFor()

  // Somebody else writes too.
  await writeFile(file, '# Lease\n\nIt ends in June.\n')
  await changed.waitFor()
  // `isEnabled()` looks once and doesn't wait, so it is asked after the message about the change
  // has appeared.
  expect(await button('Save revision').isEnabled()).toBe(false)
  await button('Compare').click()
  await page.getByRole('list', { name: 'Differences' }).getByText('It ends in June.').waitFor()
  await button('Keep mine').click()

  // And once more, at the moment of saving.
  await writeFile(file, '# Lease\n\nIt ends in July.')
  // The click is made inside the page, right after the write. Playwright's own click would first
  // wait for the button to be visible, stable and enabled, which gives the window time to learn of
  // the new text.
  await button('Save revision').evaluate((save) => (save as HTMLButtonElement).click())
  await changed.waitFor()
  // The save must not have touched the file. After "Keep mine" the same draft replaces the text
  // about July, and "Undo" brings back July, not the May that the draft began with.
  expect(await body()).toBe('# Lease\n\nIt ends in July.')
  await button('Keep mine').click()
  await button('Save revision').click()
  await button('Undo').waitFor()
  expect(await body()).toBe('# Lease\n\nMine. It ends in May.')
  await button('Undo').click()
  await page.getByRole('complementary').getByText('It ends in July.').waitFor()
  // The second press of a double click on "Undo", where the trash is by now.
  await button('Trash').dispatchEvent('click', { detail: 2 })

  // An edit that somebody else has built upon stays, and nothing stands in the trash's place.
  await button('Edit memory').click()
  await editor.pressSequentially('Once more. ')
  await button('Save revision').click()
  await button('Undo').waitFor()
  // The drawer has to show the appended words before "Undo" is pressed, so that the undo meets a
  // file that is no longer the one just saved.
  await appendFile(file, ' So be it.')
  await page.getByRole('complementary').getByText('So be it.').waitFor()
  await button('Undo').click()
  await page.getByText('so the edit can’t be undone').waitFor()
  await button('Trash').waitFor()

  await button('Edit memory').click()
  await editor.pressSequentially('Still mine. ')
  // The draft is offered as a new memory in two places: in the open editor, and on the page once
  // two presses of Escape have closed editor and drawer. The second one is used.
  await rm(file)
  await button('Save as a new memory').waitFor()
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await page.getByText('“Lease” was deleted while you were writing').waitFor()
  await button('Save as a new memory').click()
  await page.getByRole('complementary').getByText('Still mine.').waitFor()
})
