/*
 * Checks how a small page runs its actions and keeps what it has read. The page shows this as one
 * line: the running action and its error, then the value read and its error, as in `saving null,
 * read null`. The tests answer or fail the waiting requests by hand through `outside`, so each
 * line has to be awaited before the next answer is given.
 */
import { expect, test } from 'vitest'
import type { Outside } from './programs/windowHooks.tsx'
import { openParts } from './support/openParts.ts'

async function openScreen() {
  const page = await openParts('test/programs/windowHooks.tsx')
  const press = (name: string) => page.getByRole('button', { name }).click()
  const text = (text: string) => page.getByText(text, { exact: true }).waitFor()
  const outside = (name: keyof Outside, argument = '') =>
    page.evaluate(
      ([name, argument]) => (window as unknown as { outside: Outside }).outside[name](argument),
      [name, argument] as const,
    )
  await text('null null, undefined null')
  return { page, press, text, outside }
}

test('each action runs once, after those before it, and its failure finds the user', async () => {
  const { page, press, text, outside } = await openScreen()
  await outside('answer', 'read')
  await text('null null, read null')
  await page.getByRole('button', { name: 'Save' }).dblclick()
  await press('Open')
  await text('saving null, read null')
  // The double click started one save, and `Open` waits its turn behind it, so a single request is
  // pending.
  expect(await outside('countWaiting')).toBe(1)
  await outside('fail', 'The disk is full.')
  await text('opening The disk is full., read null')
  await outside('answer')
  await text('null The disk is full., read null')

  await press('Save')
  // The screen that began the save is gone when it fails, so the message must appear as a status
  // instead.
  await press('Leave or return')
  await outside('fail', 'The disk is gone.')
  await page.getByRole('status').getByText('The disk is gone.').waitFor()
})

test('a page begins with the last answer of its workspace, and keeps it when a read fails', async () => {
  const { press, text, outside } = await openScreen()
  await outside('answer', 'first')
  await text('null null, first null')
  // After leaving and returning, `first` is shown although the new read has no answer yet.
  await press('Leave or return')
  await press('Leave or return')
  await text('null null, first null')
  await outside('fail', 'Away.')
  await text('null null, first Away.')

  // What an action brought is newer than a read that began before it.
  await press('Refresh')
  await press('Take')
  // This answers the read begun by `Refresh`, before `Take`, so it must not replace `taken`.
  await outside('answer', 'old')
  await text('null null, taken null')

  await outside('openWorkspace', 'second')
  await text('null null, undefined null')
  await outside('answer', 'second')
  await text('null null, second null')
})
