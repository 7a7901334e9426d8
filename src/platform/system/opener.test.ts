/*
 * Checks the opener against shell scripts that take the place of the desktop's programs. The
 * helper writes them into a folder and returns a reader for the values each one was given, so a
 * test compares what really arrived. The script names are those asked for outside macOS and
 * Windows.
 */
import { chmod, readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { opener } from './opener.ts'

/** Stands in for the desktop's programs, each a shell script that notes its values. */
async function installPrograms(endings: Record<string, string>) {
  const folder = await makeTestFolder()
  for (const [name, ending] of Object.entries(endings)) {
    const program = join(folder, name)
    await writeFile(
      program,
      `#!/bin/sh\nprintf '%s\\n' "$@" >> "${folder}/${name}.values"\n${ending}\n`,
    )
    await chmod(program, 0o755)
  }
  // This folder replaces the whole PATH, so an installed xdg-open can't be started by mistake. It
  // is also why the last test names /bin/sleep in full.
  vi.stubEnv('PATH', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  return (name: string) => readFile(join(folder, `${name}.values`), 'utf8')
}

test('a link is one value of the program, whatever stands in it', async () => {
  const valuesOf = await installPrograms({ 'xdg-open': 'exit 0' })
  const link = 'https://example.org/?a=$(touch%20x)&b=1;c'
  await opener.openLink(link)
  expect(await valuesOf('xdg-open')).toBe(`${link}\n`)
  await expect(opener.openLink('--version')).rejects.toThrow('Invalid URL')
})

test('the second program is asked when the first is missing, and failures are told', async () => {
  // Without xdg-open the start fails with ENOENT and gio gets its turn; exit code 4 is another
  // kind of failure, so it ends the search.
  const valuesOf = await installPrograms({ gio: 'exit 4' })
  const path = join(tmpdir())
  expect(await opener.openPath(path)).toBe('gio could not open it (code 4).')
  expect(await valuesOf('gio')).toBe(`open\n${path}\n`)
  expect(await opener.openPath('/nowhere')).toContain('/nowhere')

  await installPrograms({})
  await expect(opener.openLink('https://example.org')).rejects.toThrow('no program')
})

test('a program that stays open counts as started', async () => {
  // The four seconds outlast the three after which the opener stops waiting.
  await installPrograms({ 'xdg-open': 'exec /bin/sleep 4' })
  await opener.openLink('https://example.org')
})
