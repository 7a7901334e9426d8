import { chmod, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { browserVariable, findBrowser } from './findBrowser.ts'

test('a named browser comes first, then the best that can run', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'tavrin-find-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const [first, second] = [join(folder, 'a'), join(folder, 'b')]
  for (const program of [join(first, 'google-chrome'), join(second, 'chromium')]) {
    await mkdir(join(program, '..'))
    await writeFile(program, '', { mode: 0o755 })
  }
  const environment = { PATH: [first, second].join(delimiter) }
  expect(findBrowser(environment, 'linux')).toBe(join(second, 'chromium'))
  await chmod(join(second, 'chromium'), 0o644)
  expect(findBrowser(environment, 'linux')).toBe(join(first, 'google-chrome'))
  const named = { ...environment, [browserVariable]: '/opt/other' }
  expect(findBrowser(named, 'linux')).toBe('/opt/other')
})
