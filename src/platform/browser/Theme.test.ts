/*
 * Checks that a chosen colour scheme reaches an open page and outlives a restart on the same
 * profile folder.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startTestBrowser } from './openTestWindow.ts'

test('pages follow the chosen colours, from the first moment of the next start', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'tavrin-theme-'))
  const profileFolder = () => join(folder, 'profile')
  // Vitest runs these hooks in reverse order, so the folder goes after the browsers have been
  // closed.
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }))
  const isDark = `matchMedia('(prefers-color-scheme: dark)').matches`

  const first = await startTestBrowser({ profileFolder })
  onTestFinished(first.close)
  const window = await first.open()
  expect(await first.run(window, isDark)).toBe(false)
  first.theme.setSource('dark')
  expect(await first.run(window, isDark)).toBe(true)
  await first.stop()

  // `setSource` isn't called on this one, so dark can only come from what the first left in the
  // profile.
  const next = await startTestBrowser({ profileFolder })
  onTestFinished(next.close)
  expect(await next.run(await next.open(), isDark)).toBe(true)
})
