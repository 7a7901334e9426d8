import { expect, test } from 'vitest'
import { openWorkspaceWindow } from './support/openWindow.ts'
import { makeHome } from './support/startWorkspaceShell.ts'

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
  await page.keyboard.press('Enter')
  await drawer('Harbor lease').waitFor()

  await page.keyboard.press('Control+k')
  await page.keyboard.type('lease')
  const rows = page.getByRole('list', { name: 'Search results' }).getByRole('button')
  await rows.nth(1).waitFor()
  expect(await page.locator('mark').first().textContent()).toBe('lease')
  const isFocused = (element: Element) => element === document.activeElement
  for (const key of ['ArrowDown', 'ArrowUp']) await page.keyboard.press(key)
  expect(await field.evaluate(isFocused)).toBe(true)
  for (const key of ['ArrowDown', 'ArrowDown']) await page.keyboard.press(key)
  expect(await rows.nth(1).evaluate(isFocused)).toBe(true)
  const title = await rows.nth(1).locator('strong').innerText()
  await page.keyboard.press('Enter')
  await drawer(title).waitFor()
})
