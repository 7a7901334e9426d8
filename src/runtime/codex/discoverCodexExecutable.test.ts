/*
 * Checks the choice of the program with small shell scripts that each print one line of version
 * text. The home folder and the search path point into a test folder, so the order of PATH decides
 * which script is asked first.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { discoverCodexExecutable } from './discoverCodexExecutable.ts'

test('the first program that says it is Codex is taken, unless the user has chosen one', async () => {
  const home = await makeTestFolder()
  onTestFinished(() => void vi.unstubAllEnvs())
  const install = async (folder: string, output: string) => {
    await mkdir(join(home, folder), { recursive: true })
    const program = join(home, folder, 'codex')
    await writeFile(program, `#!/bin/sh\necho "${output}"\n`, { mode: 0o700 })
    return program
  }
  // It has a version but no mention of Codex, so the search must pass it by.
  const other = await install('other', 'compiler 3.2.1')
  const first = await install('first', 'codex-cli 0.150.0')
  await install('second', 'Codex 2.0.0')
  // Nothing of this computer may be found.
  vi.stubEnv('HOME', home)
  vi.stubEnv('PATH', ['other', 'first', 'second'].map((name) => join(home, name)).join(delimiter))

  const found = await discoverCodexExecutable(null)
  expect(found).toMatchObject({ code: 'ready', executablePath: first, version: '0.150.0' })
  expect(await discoverCodexExecutable(other)).toMatchObject({ code: 'missing-executable' })
  // Overwriting keeps the file's mode, so the script still starts and then fails, which is told
  // apart from a missing program.
  await writeFile(first, '#!/bin/sh\nexit 3\n')
  expect(await discoverCodexExecutable(first)).toMatchObject({
    code: 'provider',
    executablePath: first,
  })
})
