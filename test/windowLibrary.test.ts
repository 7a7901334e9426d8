/*
 * Drives the conversation list of a workspace window, nearly all of it by key presses, from three
 * started conversations down to an archive that holds them all. It is one long path in which each
 * step stands on the state and the focus the last one left, so steps can't be reordered or
 * dropped. One conversation is renamed, pinned, archived and found again, then the other two are
 * archived together from the full list. Changes reach the list late, so its contents are polled,
 * while the focus is often read at once.
 */
import { expect, test } from 'vitest'
import { startAgents } from './agents/startAgents.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'
import { startKeyStore } from './support/startKeyStore.ts'
import { startSessionBus } from './support/startSessionBus.ts'

test('conversations are found, renamed, filed and thrown away from the keyboard', async () => {
  const bus = await startSessionBus()
  await startKeyStore(bus)
  const agents = await startAgents()
  const { page, invoke } = await openWorkspaceWindow(await makeHome(), { agents, bus })
  const runProfile = { providerId: 'anthropic', modelId: null, reasoningOptionId: null }
  for (const prompt of ['Harbor', 'Depot', 'Quay'])
    await invoke('runtime.start', { prompt, runProfile })
  const rail = page.getByRole('region', { name: 'Conversation navigation' })
  // A list item without a button is no conversation and isn't counted. The default place is the
  // rail; later the same helpers look into the main area.
  const rows = (place = rail) =>
    place.getByRole('listitem').filter({ has: page.getByRole('button') })
  // Sorted, so the expected text doesn't depend on the order in which the list shows the rows.
  const titles = async (place = rail) =>
    (await rows(place).locator('strong').allInnerTexts()).sort().join(', ')
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  const focused = () => page.evaluate(() => document.activeElement?.textContent ?? '')
  const choose = (action: string) =>
    page.getByRole('menuitem', { name: action, exact: true }).press('Enter')
  await expect.poll(() => titles()).toBe('Depot, Harbor, Quay')
  // What is being answered can't be moved.
  await expect.poll(() => rail.getByRole('img', { name: 'Unread response' }).count()).toBe(3)

  await page.getByRole('button', { name: 'Conversation options' }).focus()
  await press('Tab', 'End')
  const last = await focused()
  // With three rows, two steps up from the last reach the first. The third would land on the last
  // again if the list wrapped around, which the next check rules out.
  await press('ArrowUp', 'ArrowUp', 'ArrowUp')
  expect(await focused()).not.toBe(last)
  await press('Home')

  const first = await focused()
  await press('Tab', 'Enter')
  await choose('Rename')
  await page.keyboard.type('The lease')
  await press('Enter')
  await expect.poll(() => titles()).toContain('The lease')
  // The next Tab starts from here: it leads from the row to its menu button, and Enter opens the
  // menu.
  expect(await focused()).toBe('The lease')
  expect(first).not.toBe('The lease')

  await press('Tab', 'Enter')
  await choose('Pin')
  await rail.getByRole('heading', { name: 'Pinned' }).waitFor()
  // The focus stays with the conversation, wherever it stands now.
  await press('Enter')
  // No Tab came before that Enter, so the menu opens only if the focus was still on the button of
  // the moved row.
  await choose('Archive')
  await expect.poll(() => rows().count()).toBe(2)
  await press('Control+k')
  await page.keyboard.type('lease')
  // What a shorter text had found can't have the focus.
  await page
    .locator('dialog li:not([inert])')
    .getByRole('button', { name: /Archived/ })
    .press('Enter')
  await page.getByRole('heading', { name: 'The lease', level: 1 }).waitFor()
  await expect.poll(() => titles()).toBe('The lease')
  await page.getByRole('button', { name: 'Back to active' }).press('Enter')
  await expect.poll(() => rows().count()).toBe(2)

  await page.getByRole('button', { name: 'View all conversations' }).press('Enter')
  const all = page.getByRole('main')
  await expect.poll(() => rows(all).count()).toBe(2)
  for (const box of await all.getByRole('checkbox').all()) await box.press('Space')
  await page.getByText('2 selected').waitFor()
  await all.getByRole('button', { name: 'Archive', exact: true }).press('Enter')
  await all.getByRole('heading', { name: 'No conversations' }).waitFor()
  // What isn't here may be in the archive.
  await all.getByRole('searchbox', { name: 'Search all conversations' }).fill('lease')
  // The search looks through the active conversations first. The text stays in the box while the
  // archive is chosen, and picks one of the three there.
  await all.getByRole('heading', { name: 'No matching conversations' }).waitFor()
  await all.getByText('Archive', { exact: true }).click()
  await expect.poll(() => titles(all)).toBe('The lease')

  // Nothing can be written there, but whoever asks wants to write.
  await rows(all)
    .getByRole('button', { name: /The lease/ })
    .first()
    .press('Enter')
  await page.getByRole('heading', { name: 'The lease', level: 1 }).waitFor()
  await page.getByRole('button', { name: 'Ask Tavrin' }).press('Enter')
  await page.getByRole('heading', { name: 'New conversation', level: 1 }).waitFor()
  // Both conditions must hold for the same element: it is the message box, and it has the focus.
  await page.getByRole('textbox', { name: 'Message' }).and(page.locator(':focus')).waitFor()
})
