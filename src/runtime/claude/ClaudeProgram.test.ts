/*
 * Runs ClaudeProgram against small shell scripts written into test folders, so that programs are
 * really started and their output is really read. The table checks which health record follows
 * from each answer to the version and account questions. The other tests change the file between
 * two looks, and leave the choice to the search path.
 */
import { chmod, mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { ClaudeProgram } from './ClaudeProgram.ts'

// The last test replaces HOME and PATH; left in place, they would reach whatever runs after it in
// this process.
afterEach(() => void vi.unstubAllEnvs())

/** A program that answers the two questions about itself. */
async function install(folder: string, version: string, account = 'echo \'{"loggedIn":true}\'') {
  await mkdir(folder, { recursive: true })
  const path = join(folder, 'claude')
  // Only `--version` gets the version; other arguments, such as `auth status --json`, run the
  // account snippet. That snippet is plain shell, so a case can print, fail or do both.
  const script = `#!/bin/sh\nif [ "$1" = --version ]; then echo "${version}"; else ${account}; fi\n`
  await writeFile(path, script)
  await chmod(path, 0o700)
  return path
}

test.each([
  { name: 'is ready', code: 'ready', message: 'Claude Code is installed and signed in.' },
  {
    name: 'is another program',
    version: 'compiler 3.2.1',
    code: 'unsupported-version',
    message: 'The selected executable does not identify as Claude Code.',
  },
  {
    name: 'is signed out, which it tells by failing',
    account: 'echo \'{"loggedIn":false}\'; exit 1',
    code: 'unauthenticated',
    message: 'The Claude Code command-line runtime is installed but needs its own sign-in.',
  },
  {
    name: 'is signed in with a key, for which no subscription pays',
    account: 'echo \'{"loggedIn":true,"authMethod":"api_key"}\'',
    code: 'unauthenticated',
    message:
      'Claude Code is signed in without a Claude subscription. Connecting replaces that sign-in.',
  },
  {
    name: 'can not tell its account',
    account: 'exit 1',
    code: 'provider',
    message: 'Claude Code could not check its sign-in status.',
  },
  {
    name: 'tells its account in another way',
    account: 'echo Yes',
    code: 'provider',
    message: 'Claude Code returned an unrecognized sign-in status.',
  },
])('a program that $name', async ({ version = 'Claude 2.1.0', account, code, message }) => {
  const path = await install(await makeTestFolder(), version, account)
  const status = await new ClaudeProgram(() => path).inspect()
  expect(status.health).toMatchObject({ code, message, executablePath: path, version })
})

test('an update shows at once, and so does a program that is gone or must not run', async () => {
  const folder = await makeTestFolder()
  const path = await install(folder, 'Claude 2.1.0')
  const program = new ClaudeProgram(() => path)
  const look = async () => (await program.inspectAnew()).health
  expect((await look()).version).toBe('Claude 2.1.0')
  // The path stays the same, so an identity remembered by path alone would still say 2.1.0 here.
  await install(folder, 'Claude 2.10.0')
  expect((await look()).version).toBe('Claude 2.10.0')
  const missing = { code: 'missing-executable', executablePath: null }
  // The file is still there but has no execute bit. It has to look just like the deleted one
  // below: no path, and the search goes on.
  await chmod(path, 0o600)
  expect(await look()).toMatchObject(missing)
  await rm(path)
  expect(await look()).toMatchObject(missing)
})

test('without a choice the first program on the search path is taken', async () => {
  const home = await makeTestFolder()
  // Nothing of this computer may be found.
  vi.stubEnv('HOME', home)
  // The folder 'none' is never created, so the search has to pass over it and then stop at
  // 'first', though 'second' holds a newer version.
  vi.stubEnv('PATH', ['none', 'first', 'second'].map((name) => join(home, name)).join(':'))
  const first = await install(join(home, 'first'), 'Claude 2.1.0')
  await install(join(home, 'second'), 'Claude 2.2.0')
  const { health } = await new ClaudeProgram(() => null).inspect()
  expect(health).toMatchObject({ code: 'ready', executablePath: first })
})
