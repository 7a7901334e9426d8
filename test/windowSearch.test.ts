/*
 * Searches two notes from the keyboard, opening results with Enter and moving the focus between
 * the field and the rows with the arrow keys. The notes are made first and the window reloaded,
 * and the second search builds on the focus left by each key before it.
 */
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'

test('search is done from the keyboard alone, as fast as somebody types', async () => {
  const { page, invoke, reload } = await openWorkspaceWindow(await makeHome())
  const create = (title: string, markdown: string) =>
    invoke('memory.create', { kind: 'note', title, markdown })
  await create('Harbor lease', 'Ten years.')
  // Newer, and only speaks of the other one.
  await create('Budget', 'Holds the harbor lease and the lease of the depot.')
  await reload()
  await page.getByRole('link', { name: 'Memory' }).waitFor()
  const field = page.getByLabel('Search memory')
  const drawer = (name: string) => page.getByRole('complementary', { name })

  await page.keyboard.press('Control+k')
  await page.keyboard.type('harbor lease')
  // Enter follows the typing without a wait for results. The note with this very title has to
  // open, although the other one is newer and contains the words too.
  await page.keyboard.press('Enter')
  await drawer('Harbor lease').waitFor()

  await page.keyboard.press('Control+k')
  await page.keyboard.type('leas')
  const rows = page.getByRole('list', { name: 'Search results' }).getByRole('button')
  // Presses once and then polls, since the focus may move after the press has returned.
  const pressToFocus = async (key: string, target: Locator) => {
    await page.keyboard.press(key)
    const isFocused = () => target.evaluate((element) => element === document.activeElement)
    await expect.poll(isFocused).toBe(true)
  }
  await pressToFocus('ArrowDown', rows.first())
  // Whoever types on while a result has the focus looks for something else.
  await pressToFocus('e', field)
  await expect.poll(() => field.inputValue()).toBe('lease')
  await pressToFocus('ArrowDown', rows.first())
  expect(await page.locator('mark').first().textContent()).toBe('lease')
  await pressToFocus('ArrowUp', field)
  await page.getByRole('dialog').getByText('Memory', { exact: true }).click()
  await pressToFocus('ArrowDown', rows.first())
  await pressToFocus('ArrowDown', rows.nth(1))
  // Which note comes second isn't assumed: its title is read before Enter opens it.
  const title = await rows.nth(1).locator('strong').innerText()
  await page.keyboard.press('Enter')
  await drawer(title).waitFor()
})
