import { chmod, mkdtemp, rm, symlink } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { build } from 'esbuild'
import { onTestFinished } from 'vitest'

/** Bundles TypeScript programs, `{ name: entry }`, as `name.mjs` into a folder that the test owns. */
export async function bundlePrograms(entries: Record<string, string>) {
  const folder = await mkdtemp(join(tmpdir(), 'tavrin-program-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  await build({
    entryPoints: entries,
    outdir: folder,
    outExtension: { '.js': '.mjs' },
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    packages: 'external',
    logLevel: 'warning',
  })
  // Packages stay outside the bundle, since native ones must, and are found through this link.
  await symlink(resolve('node_modules'), join(folder, 'node_modules'), 'junction')
  // A test may run the program as another user.
  await chmod(folder, 0o755)
  return folder
}
