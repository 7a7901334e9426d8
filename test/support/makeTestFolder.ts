import { chmod, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

/** An empty folder that goes with the test. */
export async function makeTestFolder() {
  const folder = await mkdtemp(join(tmpdir(), 'tavrin-test-'))
  // A program that is just ending may still write into it.
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }))
  // A test may run a program in it as another user.
  await chmod(folder, 0o755)
  return folder
}
