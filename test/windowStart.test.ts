/*
 * Takes one home through a refused folder, a new workspace, an unreadable settings file, older
 * terms and a moved folder. Each stage needs the files that the one before has left, so their
 * order is fixed. The test changes files behind the running application and then looks at what the
 * page says and offers.
 */
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeHome } from './support/makeHome.ts'
import { openWindow } from './support/openWindow.ts'

test('a new user makes a workspace, and returns to it past a failed start and new terms', async () => {
  const home = await makeHome()
  const [taken, path] = [join(home, 'Taken'), join(home, 'Harbor')]
  await mkdir(taken)
  await writeFile(join(taken, 'letter.txt'), '')
  const { page, invoke, reload } = await openWindow(home)
  const button = (name: string) => page.getByRole('button', { name })
  const today = page.getByRole('heading', { name: 'Today', exact: true })

  await page.getByRole('heading', { name: 'Meet your Tavrin.' }).waitFor()
  await page.getByLabel('Your name').fill('Ada Fairley')
  await page.getByLabel('Tavrin name').fill('Iris')
  await page.getByText('Workspace options').click()
  await page.getByLabel('Workspace folder').fill(taken)
  await page.getByRole('alert').getByText('contains other files').waitFor()
  await page.getByLabel('Workspace folder').fill(path)
  await page.getByText('Your memory lives in this folder').waitFor()
  // The folder will do, but the box is not ticked yet. isEnabled looks once without waiting, so
  // the text about the new folder has to come first.
  expect(await button('Continue').isEnabled()).toBe(false)

  // What was typed is still there after an interruption.
  await reload()
  await page.getByRole('checkbox').check()
  await button('Continue').click()
  // Without an AI, the set-up goes no further.
  await page.getByRole('heading', { name: 'Connect your AI.' }).waitFor()
  await page.getByRole('link', { name: 'Customize communication' }).click()
  await page.getByRole('link', { name: 'Today' }).click()
  await today.waitFor()
  expect(await invoke('workspace.current', {})).toMatchObject({
    path,
    manifest: { tavrinName: 'Iris' },
  })

  const file = join(home, 'data/settings.json')
  const settings = JSON.parse(await readFile(file, 'utf8'))
  // One reading serves two stages: a lone brace is no valid JSON and makes the start fail, and the
  // kept settings then let it succeed with terms that have to be accepted again.
  settings.legalAcceptance.termsVersion = 'older'
  await writeFile(file, '{')
  await reload()
  await page.getByText('Tavrin could not open your memory.').waitFor()
  await writeFile(file, JSON.stringify(settings))
  await button('Try again').click()

  await page.getByRole('heading', { name: 'Before you continue' }).waitFor()
  await page.getByRole('checkbox').check()
  await button('Continue to Tavrin').click()
  await today.waitFor()

  // A workspace that was moved is missed, at once and after a restart, and no press replaces it.
  const moved = join(home, 'Moved')
  await rename(path, moved)
  await page.getByText('Your workspace can’t be reached').waitFor()
  await reload()
  await page.getByText('Your workspace could not be opened.').waitFor()
  await page.getByText('The workspace folder is no longer at its place.').waitFor()
  // The lost path is not filled in, so "Continue" can't make an empty workspace in its place.
  expect(await page.getByLabel('Workspace folder').inputValue()).toBe('')
  expect(await button('Continue').isEnabled()).toBe(false)
  await page.getByLabel('Workspace folder').fill(moved)
  await button('Use existing workspace').waitFor()
  // With the field empty, the button pressed below has to come from the folder's return, not from
  // a typed path.
  await page.getByLabel('Workspace folder').fill('')

  // It comes back by itself.
  await rename(moved, path)
  await button('Use existing workspace').click()
  await today.waitFor()
})
