/*
 * Runs real Git in a fresh folder whose own settings name a program, and uses a file which that
 * program would create to tell whether it was started.
 */
import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { withSafeGit } from './withSafeGit.ts'

test('a folder of somebody else starts nothing when Git is asked how it stands', async () => {
  const folder = await makeTestFolder()
  const trace = join(folder, 'trace')
  const git = (environment: NodeJS.ProcessEnv, ...words: string[]) =>
    execFileSync('git', words, { cwd: folder, env: environment })
  // One setting is already passed this way, so the added one must take index 1 and leave
  // `user.name` at 0.
  const given = {
    ...process.env,
    GIT_CONFIG_COUNT: '1',
    GIT_CONFIG_KEY_0: 'user.name',
    GIT_CONFIG_VALUE_0: 'Ada',
  }
  git(given, 'init', '--quiet')
  git(given, 'config', 'core.fsmonitor', `touch ${trace}; false`)
  git(withSafeGit(given), 'status')
  expect(existsSync(trace)).toBe(false)
  expect(git(withSafeGit(given), 'config', 'user.name').toString()).toBe('Ada\n')
  // The counter-check: without the guard the same command does create the file, so its absence
  // above means something.
  git(given, 'status')
  expect(existsSync(trace)).toBe(true)
})
