/*
 * Drives one workspace window through the Google Workspace card in Settings and then through the
 * Claude tools, with `agents` standing behind it. The steps build on each other: the Gmail
 * switches are tried while its sign-in is required, and the exclusion comes last. What the card
 * shows is finally compared with the catalog that `invoke` returns.
 */
import { expect, test } from 'vitest'
import { startAgents } from './agents/startAgents.ts'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'

test('the user decides which account is used, and for what', async () => {
  const agents = await startAgents()
  const { page, invoke } = await openWorkspaceWindow(await makeHome(), { agents })
  await page.getByRole('navigation').getByRole('link', { name: 'Settings' }).click()
  await page.locator('summary', { hasText: 'Tools & connectors' }).click()
  const card = page.getByRole('region', { name: /^Google Workspace/ })
  await card.getByText('anna.berg@birkholm.example').waitFor()
  await card.getByText('Primary', { exact: true }).waitFor()
  expect(await findAccessProblems(page)).toEqual([])

  agents.world.change('claude', ({ connectors }) => {
    // The change is made behind the window's back, so Refresh is pressed before the card is
    // expected to show it.
    connectors.Gmail = '! Needs authentication'
  })
  await page.getByRole('button', { name: 'Refresh', exact: true }).click()
  await card.getByText('Sign-in required').waitFor()
  const mail = card.getByRole('switch', { name: 'Gmail' })
  await mail.uncheck()
  const read = card.getByLabel('Allow read access to Gmail')
  // The state is polled because `isDisabled` looks only once, and the switch may take a moment to
  // lock the box.
  await expect.poll(() => read.isDisabled()).toBe(true)
  await mail.check()
  await expect.poll(() => read.isChecked()).toBe(true)
  await card.getByRole('button', { name: 'Exclude from Tavrin' }).click()
  await card.getByText('Excluded').waitFor()
  const { accounts } = await invoke('connectors.catalog', {})
  // An array in `toMatchObject` is compared by length too, so exactly one account must be listed:
  // still there, but not included.
  expect(accounts).toMatchObject([{ included: false }])

  const tools = page.getByRole('region', { name: 'Claude tools' })
  await tools.locator('summary', { hasText: 'Browser research' }).click()
  await tools.getByRole('switch', { name: 'Research' }).check()
  await tools.getByRole('switch', { name: 'Allow browser actions' }).waitFor()
})
