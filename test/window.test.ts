/*
 * Uses the window as a person would, with keys, links and the back button, and compares what it
 * shows with the files in the vault. The first test follows one note from writing to trash and
 * then tries what could upset the window: a huge text, a double click and a change of mind while a
 * page opens. The second walks through the pages in each look and gathers the problems of access.
 */
import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'

test('a memory is written, found from anywhere and moved to the trash', async () => {
  const { page, path } = await openWorkspaceWindow(await makeHome())
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await page.getByRole('link', { name: 'Memory', exact: true }).click()
  await page.getByRole('link', { name: 'Notes' }).click()
  await button('New Note').click()
  await page.getByRole('textbox', { name: 'Title' }).fill('Lease terms')
  await page.getByRole('textbox', { name: 'Notes' }).fill('Ten years, then renegotiated.')
  // Hit by accident, this key must not cost the text.
  await page.keyboard.press('Escape')
  await button('Create memory').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  const documents = async () =>
    (await readdir(join(path, 'vault/Notes'))).filter((name) => name.endsWith('.md'))
  expect(await documents()).toHaveLength(1)

  // Leaves the memory pages first, so the search is opened from a page that has nothing to do with
  // notes.
  await page.getByRole('navigation').getByRole('link', { name: 'Settings' }).click()
  await page.keyboard.press('Control+k')
  // Part of a word from the text, not from the title, so the hit shows that contents are searched
  // by how a word begins.
  await page.keyboard.type('renegot')
  await page.getByRole('dialog').getByText('Lease terms').waitFor()
  await page.keyboard.press('Enter')
  const drawer = page.getByRole('complementary', { name: 'Lease terms' })
  await drawer.getByText('Ten years, then renegotiated.').waitFor()
  await drawer.getByRole('button', { name: 'Trash' }).click()
  await drawer.waitFor({ state: 'detached' })
  expect(await documents()).toEqual([])

  // A text without end leaves the window as it is.
  await writeFile(join(path, 'vault/Notes/Endless.md'), `${'> '.repeat(40_000)}quote`)
  await page.getByRole('link', { name: 'Memory', exact: true }).click()
  await page.getByRole('button', { name: /Endless/ }).click()
  await page.getByRole('complementary', { name: 'Endless' }).getByText('quote').waitFor()
  await page.getByRole('link', { name: 'Work' }).click()
  await page.getByRole('heading', { name: 'Work' }).waitFor()

  // A double click is one way there, and one back.
  await page.getByRole('link', { name: 'Activity' }).dblclick()
  await page.getByRole('heading', { name: 'Activity', exact: true }).waitFor()
  await page.evaluate(() => history.back())
  await page.getByRole('heading', { name: 'Work' }).waitFor()

  // The memory opens where the user left it, but not when they have pressed something else by then.
  for (const delay of [0, 1, 2, 3, 4, 6, 8]) {
    // Both presses happen inside the page, because a round trip from the test for each could take
    // longer than the gap itself.
    await page.evaluate(async (delay) => {
      const press = (label: string) =>
        document.querySelector<HTMLElement>(`nav [aria-label="${label}"]`)!.click()
      press('Memory')
      await new Promise((resolve) => setTimeout(resolve, delay))
      press('Settings')
    }, delay)
    await page.getByRole('heading', { name: 'Settings', exact: true }).waitFor()
    // Leaves Settings again, or the next round would find its heading before anything was pressed.
    await page.getByRole('link', { name: 'Activity' }).click()
    await page.getByRole('heading', { name: 'Activity', exact: true }).waitFor()
  }
})

test('every page can be used by everyone, in every look', async () => {
  const { page, invoke } = await openWorkspaceWindow(await makeHome())
  const problems: string[] = []
  const links = [
    'Today',
    'Work',
    'Activity',
    'Settings',
    'Memory',
    'Explorer',
    'Overview',
    'Browse',
    'Notes',
  ]
  for (const themeFamily of ['cartography', 'mission-control'] as const) {
    for (const appearance of ['light', 'dark'] as const) {
      await invoke('settings.update', { themeFamily, appearance })
      // Puts the look on the document itself too, so the pages are examined in it without waiting
      // for the stored setting to arrive.
      await page.evaluate((look) => Object.assign(document.documentElement.dataset, look), {
        theme: themeFamily,
        appearance,
      })
      for (const name of links) {
        await page.getByRole('link', { name, exact: true }).click()
        await page.getByRole('heading', { level: 1 }).waitFor()
        const found = await findAccessProblems(page)
        // Problems are gathered under their look and page instead of stopping at the first, so one
        // run over the 36 combinations names them all.
        problems.push(...found.map((problem) => `${themeFamily} ${appearance} ${name}: ${problem}`))
      }
    }
  }
  expect(problems).toEqual([])
})
