import { chmod, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { buildPrograms } from './buildPrograms.ts'

/** Bundles TypeScript programs, `{ name: entry }`, as `name.mjs` into a folder that the test owns. */
export async function bundlePrograms(entries: Record<string, string>) {
  const folder = await makeTestFolder()
  await buildPrograms(folder, entries)
  return folder
}

export async function makeTestFolder() {
  const folder = await mkdtemp(join(tmpdir(), 'tavrin-test-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  // A test may run a program in it as another user.
  await chmod(folder, 0o755)
  return folder
}
