/*
 * Walks through the settings page: changing settings and finding them after a restart, backing up
 * and restoring a workspace, and trying a style of communication. What the page shows is compared
 * with what `invoke` reports, and files are touched directly where damage is needed. The first two
 * tests use a real home and go from one state to the next, so their steps can't be reordered. The
 * last one answers the preview requests itself, to decide when each of them ends.
 */
import { appendFile, mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { AnswerTable } from './support/AnswerTable.ts'
import { makeHome } from './support/makeHome.ts'
import { openWindow, openWorkspaceWindow } from './support/openWindow.ts'
import { pressInDialog } from './support/pressInDialog.ts'

async function openSettings(home: string) {
  const window = await openWorkspaceWindow(home)
  const navigation = window.page.getByRole('navigation', { name: 'Application' })
  await navigation.getByRole('link', { name: 'Settings' }).click()
  return window
}

test('settings apply when they are changed, and hold after a restart', async () => {
  const home = await makeHome()
  const { page, invoke, quit } = await openSettings(home)
  const button = (name: string | RegExp) => page.getByRole('button', { name })
  // A click on a `summary` toggles its section, so a second call on the same page would close it.
  // The one section opened twice below is opened again after the page was left.
  const open = (title: string | RegExp) => page.locator('summary', { hasText: title }).click()

  await open('Identity')
  await page.getByLabel('Agent name').fill(' Mira ')
  await button('Save agent name').click()
  await page.getByText('Identity updated').waitFor()

  await open('Local work')
  await page.getByLabel(/^Allow local shell commands/).uncheck()
  // The checkbox has no save button, so the policy is polled until the change has arrived.
  // `fileOperationsEnabled` is checked too, as the neighbouring permission must stay as it was.
  await vi.waitFor(async () =>
    expect((await invoke('policy.get', {})).localTools).toMatchObject({
      fileOperationsEnabled: true,
      commandExecutionEnabled: false,
    }),
  )

  await open('Captured task types')
  await page.getByLabel('Personal', { exact: true }).uncheck()
  await vi.waitFor(async () =>
    expect(await invoke('obligations.preferences.get', {})).toMatchObject({
      interpersonal: true,
      personal: false,
    }),
  )

  await open('Communication & personality')
  await button(/Straight talk/).click()
  // Leaves the page with a choice that isn't saved. It has to be there on return, and can then be
  // saved.
  await page.getByRole('link', { name: 'Memory', exact: true }).click()
  await page.getByRole('navigation').getByRole('link', { name: 'Settings' }).click()
  await page.getByText('Unsaved changes').waitFor()
  await open('Communication & personality')
  await button('Save changes').click()
  await page.getByText('Saved. Applies to your next response').waitFor()

  await open('Appearance')
  await button(/Agentic Mission Control/).click()
  await page.getByText('Dark', { exact: true }).click()
  await open(/^Workspace/)
  await page.getByRole('combobox', { name: 'Time zone' }).press('Enter')
  await page.getByRole('option').first().waitFor()
  // Where a second passes between two letters, the list takes the next one for another word.
  const search = async () => {
    await page.keyboard.type('western eu')
    return page.evaluate(() => document.activeElement!.textContent)
  }
  // Each try types the whole text again. The interval of 1500 ms is longer than the second after
  // which the list starts a new word, so a repeated try isn't added to the letters of the one
  // before.
  await expect.poll(search, { interval: 1500 }).toContain('Western European Time')
  await page.keyboard.press('Enter')
  await page.getByText('Western European Time', { exact: true }).waitFor()

  await open('6 collections')
  await button('Add collection').click()
  // No field is clicked first: adding a collection has to put the focus into the field for its
  // name.
  await page.keyboard.type('Clients')
  const folders = page.getByLabel('Folder paths').last()
  // An absolute path outside the workspace is refused with an alert. The same form is then
  // corrected and saved, without adding the collection again.
  await folders.fill('/etc')
  await button('Save memory organization').click()
  await page.getByRole('alert').getByText("'/etc' must stay inside the workspace").waitFor()
  // The field takes several paths separated by commas: `Clients, Old clients` becomes two, without
  // the space after the comma.
  await folders.fill('Clients, Old clients')
  await button('Save memory organization').click()
  await page.getByText('Regions updated').waitFor()
  expect((await invoke('workspace.current', {})).manifest?.collections.at(-1)).toMatchObject({
    label: 'Clients',
    paths: ['Clients', 'Old clients'],
  })
  await quit()

  // A new window on the same home, so what it shows must have been stored. One collection was
  // added to the six, hence seven.
  const { page: next } = await openWindow(home)
  await next.getByRole('navigation').getByRole('link', { name: 'Settings' }).click()
  await next.getByText('Agentic Mission Control · dark').waitFor()
  await next.getByText('Straight talk · brief · professional').waitFor()
  await next.getByText('Western European Time', { exact: true }).waitFor()
  await next.getByText('7 collections').waitFor()
  await next.getByText('Mira', { exact: true }).waitFor()
  await next.locator('summary', { hasText: 'Local work' }).click()
  expect(await next.getByLabel(/^Allow local shell commands/).isChecked()).toBe(false)
  await next.locator('summary', { hasText: 'Captured task types' }).click()
  expect(await next.getByLabel('Personal', { exact: true }).isChecked()).toBe(false)
  expect(await next.locator('html').getAttribute('data-theme')).toBe('mission-control')
})

test('a backup is made and restored, and a damaged one is refused', async () => {
  const home = await makeHome()
  const documents = join(home, 'Documents')
  await mkdir(documents)
  const { page, invoke, reload } = await openSettings(home)
  const button = (name: string) => page.getByRole('button', { name })
  // The first ten characters of an ISO time are its day in UTC. The names of the backup and of the
  // restored folder are both built from it.
  const day = new Date().toISOString().slice(0, 10)
  const backup = `Tavrin Backup ${day}`
  const note = (title: string) =>
    invoke('memory.create', { kind: 'note', title, markdown: 'Kept.', frontmatter: {} })

  const browse = async () => {
    await page.getByRole('link', { name: 'Memory' }).click()
    await page.getByRole('link', { name: 'Browse' }).click()
  }
  const openBackups = async () => {
    await page.getByRole('navigation').getByRole('link', { name: 'Settings' }).click()
    await page.locator('summary', { hasText: 'Data & backup' }).click()
  }

  await note('Before the backup')
  await openBackups()
  // What one presses next stays where it is.
  const place = () => button('Restore backup').boundingBox()
  // A bounding box is measured from the viewport, so scrolling comes before the first measurement.
  // Otherwise the click could scroll the page and seem to have moved the button.
  await button('Create full backup').scrollIntoViewIfNeeded()
  const before = await place()
  await button('Create full backup').click()
  await pressInDialog(page, 'button', 'Save')
  await page.getByText(/^Full backup completed with \d+ verified entries\.$/).waitFor()
  expect(await place()).toEqual(before)

  // This note tells the two workspaces apart: it is missing from the restored copy and present in
  // the earlier one.
  await note('After the backup')
  await reload()
  await browse()
  await page.getByText('Before the backup').click()
  await button('Edit memory').click()
  // The draft belongs to a note that is in the backup, so its document exists in both workspaces.
  await page.getByRole('textbox', { name: 'Memory text' }).pressSequentially('Not saved. ')
  await button('Close detail').click()
  await openBackups()
  await button('Restore backup').click()
  await pressInDialog(page, 'option', backup)
  await pressInDialog(page, 'button', 'Choose folder')
  await pressInDialog(page, 'button', 'Save')
  // The history of the routines is that of the backup, also in the workspace as it was.
  const told = page.getByText(/restored into .* Work lists what your routines did until /)
  await told.waitFor()
  // The message has to begin within the upper 900 pixels of the viewport, and nothing is scrolled
  // here to bring it there.
  expect((await told.boundingBox())!.y).toBeLessThan(900)

  // The user goes on in the restored copy, and the window shows what that one holds.
  await page.locator('summary', { hasText: 'Workspace location' }).click()
  const restored = join(documents, `Restored Tavrin Workspace ${day}`)
  await page.getByText(restored, { exact: true }).waitFor()
  // Asks anew at each call, so the same helper tells the contents of whichever workspace is open
  // at the time.
  const titles = async () => (await invoke('memory.list', {})).map(({ title }) => title)
  expect(await titles()).not.toContain('After the backup')

  // The one before is still there, and what was not saved belongs to both.
  await button('Open earlier workspace').click()
  await page.getByText(/^You now work in .*\.$/).waitFor()
  expect(await titles()).toContain('After the backup')
  await browse()
  await page.getByRole('button', { name: /Before the backup.*Unsaved draft/ }).waitFor()

  // Appending to one file is enough to make its checksum differ from the recorded one, and the
  // restore has to name that file.
  await appendFile(join(documents, backup, 'CLAUDE.md'), 'damage')
  await openBackups()
  await button('Restore backup').click()
  await pressInDialog(page, 'option', backup)
  await pressInDialog(page, 'button', 'Choose folder')
  // The folder of the first restore is taken, so another one is offered.
  await pressInDialog(page, 'button', 'Save')
  await page.getByRole('alert').getByText('Backup checksum mismatch: CLAUDE.md').waitFor()
  // A refused restore must not leave the page locked, as it would be if it still counted as being
  // under way.
  expect(await button('Create full backup').isEnabled()).toBe(true)

  // Whoever has left the page since finds the way from one to the other, but not into the backup.
  await page.locator('summary', { hasText: 'Workspace location' }).click()
  const open = async (folder: string) => {
    await button('Open another workspace').click()
    await pressInDialog(page, 'option', folder)
    await pressInDialog(page, 'button', 'Choose folder')
  }
  await open(backup)
  await page.getByText('This folder is a backup.').waitFor()
  await open(`Restored Tavrin Workspace ${day}`)
  // Polled, because the switch to the other workspace may finish after the dialog has closed.
  await expect.poll(titles).not.toContain('After the backup')
})

test('a style is tried before it is saved, and given up when the page is left', async () => {
  const asked: { id: string; tone: string }[] = []
  const cancelled: string[] = []
  let answer = () => {}
  const table = new AnswerTable({
    'workspace.communication.preview': async ({ id, preferences }) => {
      // The request is noted before the wait begins, so a test can see that it was made while it
      // is still open.
      asked.push({ id, tone: preferences.tone })
      await new Promise<void>((resolve) => {
        // Each request puts its own resolver here, replacing the one before, so `answer()` ends
        // the latest request.
        answer = resolve
      })
      return { text: `Sample ${asked.length}`, providerId: 'openai', modelId: null }
    },
    'workspace.communication.preview.cancel': ({ id }) => {
      cancelled.push(id)
      return { cancelled: true }
    },
  })
  const { page } = await openWorkspaceWindow(await makeHome(), { table })
  const button = (name: string | RegExp) => page.getByRole('button', { name })
  // Remembers the number of requests before the click and waits for exactly one more, after which
  // `answer` belongs to the new request.
  const ask = async () => {
    const { length } = asked
    await button('Try this style').click()
    await expect.poll(() => asked.length).toBe(length + 1)
  }
  await page.getByRole('navigation').getByRole('link', { name: 'Settings' }).click()
  await page.locator('summary', { hasText: 'Communication & personality' }).click()
  await button(/Straight talk/).click()
  await ask()
  answer()
  await page.getByText('ChatGPT · Provider default (model not reported)').waitFor()
  const hint = page.getByText('Settings changed. Generate another sample to try them.')
  // The sample was made with the present choice, so there is nothing to hint at yet. Choosing
  // another style makes it outdated.
  expect(await hint.count()).toBe(0)
  await button(/Clear guide/).click()
  await hint.waitFor()

  await ask()
  await button('Cancel preview').click()
  // Keeps the resolver of the cancelled request, which the next `ask()` replaces. Calling it
  // afterwards lets the old answer arrive late, while the third request is still open and must
  // remain so.
  const givenUp = answer
  await ask()
  givenUp()
  await page.getByRole('link', { name: 'Memory' }).click()
  // Of three requests the first was answered, the second cancelled by its button and the third by
  // leaving the page. `slice(1)` therefore leaves the two ids expected, in that order, and the
  // finished one must not be among them.
  await expect.poll(() => cancelled).toEqual(asked.slice(1).map(({ id }) => id))
  expect(asked.map(({ tone }) => tone)).toEqual(['professional', 'warm', 'warm'])
})
