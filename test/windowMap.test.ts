/*
 * Walks through the memory map of one window: search, region filter, list, canvas and camera, then
 * leaving it and coming back. Two linked notes are written while the map is already open, so it
 * has to take them in without a reload. What the map shows is read from its status line and from
 * the document panel, since the drawing itself has no text to look for.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'

test('the memory is looked around in on its map', async () => {
  const { page, path } = await openWorkspaceWindow(await makeHome())
  await page.getByRole('link', { name: 'Memory', exact: true }).click()
  const map = page.getByRole('region', { name: 'Visual Memory Explorer' })
  const status = map.getByRole('status')
  const chooseRegion = async (name: string) => {
    await map.getByRole('combobox', { name: 'Filter memory region' }).click()
    await page.getByRole('option', { name }).click()
  }
  await status.waitFor()
  const people = join(path, 'vault/People')
  await mkdir(people, { recursive: true })
  await writeFile(join(people, 'Ada.md'), '# Ada\n\n[[Joanne]]')
  await writeFile(join(people, 'Joanne.md'), '# Joanne')

  await map.getByRole('searchbox', { name: 'Search memory map' }).fill('ANN')
  // 'ANN' finds Joanne whatever the case, but not Ada. A link needs both its ends on show, so none
  // is left; with both people shown it counts as 1.
  await status.getByText('1 memories · 0 local links shown').waitFor()
  await map.getByRole('searchbox', { name: 'Search memory map' }).fill('')
  await chooseRegion('People')
  await status.getByText('2 memories · 1 local links shown').waitFor()
  await map.getByRole('button', { name: 'Toggle accessible list' }).click()
  await map.getByRole('list', { name: 'Memory map list' }).getByText('Joanne').click()
  await page.getByRole('complementary', { name: 'Joanne' }).waitFor()
  await status.getByText('1 direct links shown').waitFor()
  await map.getByRole('button', { name: 'Toggle accessible list' }).click()

  // What Tavrin goes by stands in the middle of the whole map.
  await chooseRegion('All regions')
  const canvas = map.locator('canvas').last()
  // The click is repeated until the document opens, because the map may still be moving. Forcing
  // it skips the check whether something else covers the canvas.
  await expect
    .poll(async () => {
      await canvas.click({ force: true })
      return page.getByRole('complementary', { name: 'Tavrin memory protocol' }).isVisible()
    })
    .toBe(true)

  await map.getByRole('button', { name: 'Zoom in' }).click()
  // The key is found by its beginning. Until a camera is stored there is no ratio, and the polling
  // goes on.
  const savedCamera = () =>
    page.evaluate(() => {
      const key = Object.keys(localStorage).find((name) => name.startsWith('tav.explorer.camera'))
      return JSON.parse(localStorage.getItem(key ?? '') ?? '{}')
    })
  // One step in divides the ratio by 1.55, from 1 to about 0.645.
  await expect.poll(async () => (await savedCamera()).ratio).toBeCloseTo(1 / 1.55)
  await map.getByRole('application', { name: 'Memory map' }).press('ArrowRight')
  await expect.poll(async () => (await savedCamera()).x).toBeGreaterThan(0.51)

  // It opens beside a document that is open already.
  await page.getByRole('link', { name: 'Overview' }).click()
  await page.getByRole('link', { name: 'Explorer', exact: true }).click()
  await canvas.waitFor()
  await page.getByRole('complementary', { name: 'Tavrin memory protocol' }).waitFor()
})
