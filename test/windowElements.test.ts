/*
 * Tries out the controls of a small test page: menus, a picker, a date field, a confirmation, tabs
 * and a long list. Each test gets its own page from `openSheet`, with a dialog already open.
 * `press` ties a key to what must have the focus afterwards, and `dialogs` tells whether an Escape
 * closed just the uppermost layer or the dialog under it as well.
 */
import { expect, test } from 'vitest'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { openParts } from './support/openParts.ts'

async function openSheet() {
  const page = await openParts('test/programs/windowElements.tsx')
  await page.getByRole('button', { name: 'Open' }).click()
  const focused = () =>
    page.evaluate(() => {
      // `role` holds the attribute alone and is null for a plain button. Such a button reads
      // `Actions`, while an entry of the menu reads `menuitem Rename`.
      const { role, textContent } = document.activeElement!
      return `${role ?? ''} ${textContent}`.trim()
    })
  return {
    page,
    /** Presses a key and waits for what has the focus after it. */
    async press(key: string, next: string) {
      await page.keyboard.press(key)
      await expect.poll(focused).toBe(next)
    },
    // This counts dialog elements in the document, whether shown or not, so 0 means that the
    // dialog has been removed.
    dialogs: () => page.locator('dialog').count(),
  }
}

test('a menu in a dialog is used from the keyboard, and its Escape closes nothing else', async () => {
  const { page, press, dialogs } = await openSheet()
  await page.getByRole('button', { name: 'Actions' }).focus()
  await press('Enter', 'menuitem Rename')
  // What can't be done now is passed over, and the first letters find what can.
  await press('ArrowDown', 'menuitem Trash')
  await press('r', 'menuitem Rename')
  await press('Escape', 'Actions')
  await page.getByRole('menu').waitFor({ state: 'detached' })
  await expect.poll(dialogs).toBe(1)

  await press('Enter', 'menuitem Rename')
  // The focus goes into the new dialog here, so the dialog is awaited by its name instead of by a
  // focused text.
  await page.keyboard.press('Enter')
  await page.getByRole('dialog', { name: 'Rename' }).waitFor()
  await page.getByRole('menu').waitFor({ state: 'detached' })
  // One Escape closes one layer: the first leads back to `Actions` with the sheet still there, the
  // next closes the sheet and leads back to `Open`.
  await press('Escape', 'Actions')
  await expect.poll(dialogs).toBe(1)
  await press('Escape', 'Open')
  await expect.poll(dialogs).toBe(0)
})

test('a picker takes a choice from its open list alone, also in a panel', async () => {
  const { page, press, dialogs } = await openSheet()
  await page.getByRole('button', { name: 'Look' }).click()
  const color = page.getByRole('combobox', { name: 'Color' })
  await color.focus()
  await press('ArrowDown', 'option Green')
  await press('ArrowDown', 'option Red')
  await press('Enter', 'combobox Red')
  // While the list is closed, a letter leaves Red chosen. Once it is open the same letter moves to
  // Blue, and Escape drops that move, so Red remains.
  await press('b', 'combobox Red')
  await press('Enter', 'option Red')
  await press('b', 'option Blue')
  await press('Escape', 'combobox Red')

  // Red is chosen already. Clicking it again changes nothing, but must still close the list.
  await color.click()
  await page.getByRole('option', { name: 'Red' }).click()
  await page.getByRole('listbox').waitFor({ state: 'detached' })
  await color.click()
  await page.getByRole('option', { name: 'Green' }).click()
  await expect.poll(() => color.textContent()).toBe('Green')
  await press('Escape', 'Look')
  await expect.poll(dialogs).toBe(1)
})

test('a date is typed or chosen from a month, and half a date changes nothing', async () => {
  const { page, dialogs } = await openSheet()
  const field = page.getByLabel('Due')
  const isDue = (date: string) => page.getByText(`Due ${date}`, { exact: true }).waitFor()
  await field.fill('2030-06-30')
  await isDue('2030-06-30')

  await field.press('Alt+ArrowDown')
  const month = page.getByRole('grid')
  await month.waitFor()
  expect(await findAccessProblems(page)).toEqual([])
  // One day after 30 June is 1 July, so the arrow also has to turn the page to the next month.
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Enter')
  await isDue('2030-07-01')
  await expect.poll(() => field.inputValue()).toBe('2030-07-01')

  await page.getByRole('button', { name: 'Choose a date' }).click()
  await month.waitFor()
  await page.keyboard.press('Escape')
  await month.waitFor({ state: 'detached' })
  await expect.poll(dialogs).toBe(1)

  await field.focus()
  // Backspace leaves the date incomplete. When the focus moves on, the field must show the last
  // whole date again, and the date in use stays as it was.
  await page.keyboard.press('Backspace')
  await page.getByRole('tab', { name: 'Text' }).focus()
  await expect.poll(() => field.inputValue()).toBe('2030-07-01')
  await isDue('2030-07-01')
})

test('a confirmation stays until its action has succeeded', async () => {
  const { page, press, dialogs } = await openSheet()
  await page.getByRole('button', { name: 'Actions' }).click()
  await page.getByRole('menuitem', { name: 'Trash' }).click()
  const confirmation = page.getByRole('dialog', { name: 'Empty the trash?' })
  const button = confirmation.getByRole('button', { name: 'Empty trash' })
  // The first press fails with a message and leaves the confirmation open; the second one succeeds
  // and closes it.
  await button.click()
  await confirmation.getByRole('alert').getByText('The disk is away.').waitFor()
  await button.click()
  await confirmation.waitFor({ state: 'detached' })
  await expect.poll(dialogs).toBe(1)

  await page.getByRole('tab', { name: 'Text' }).focus()
  // `textContent` joins nested texts without a space, hence `History3`. A second step to the right
  // comes back to `Text`, so the arrows go round.
  await press('ArrowRight', 'tab History3')
  await page.getByRole('tabpanel', { name: 'History' }).getByText('The history of it').waitFor()
  await press('ArrowRight', 'tab Text')
})

test('who comes from below to a long list finds the buttons of its last row', async () => {
  const { page, press } = await openSheet()
  await press('Escape', 'Open')
  // Going backwards from `Below` must lead into row 100, the end of the list, and not to its
  // beginning.
  await page.getByRole('button', { name: 'Below' }).focus()
  await press('Shift+Tab', 'Edit Task 100')
})

test('what is open can be used by everyone', async () => {
  const { page } = await openSheet()
  await page.getByRole('button', { name: 'Actions' }).click()
  await page.getByRole('menuitem', { name: 'Rename' }).waitFor()
  expect(await findAccessProblems(page)).toEqual([])
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Look' }).click()
  await page.getByRole('combobox', { name: 'Color' }).click()
  // The option is awaited first, so that the list is really open when the page is examined.
  await page.getByRole('option', { name: 'Green' }).waitFor()
  expect(await findAccessProblems(page)).toEqual([])
})
