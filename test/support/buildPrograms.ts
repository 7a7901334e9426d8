import { cp, symlink, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { build } from 'esbuild'

/** Bundles TypeScript programs, `{ name: entry }`, as `name.mjs` into a folder. */
export async function buildPrograms(folder: string, entries: Record<string, string>) {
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
}

/** Builds the test application, its page and its background process; `main.mjs` starts it. */
export async function buildTestApplication(folder: string) {
  const testPage = 'src/platform/browser/testPage'
  await Promise.all([
    buildPrograms(folder, {
      main: 'test/programs/testApplication.ts',
      echo: 'test/programs/echoService.ts',
    }),
    build({
      entryPoints: { page: 'src/platform/page/page.ts', bridge: `${testPage}/bridge.ts` },
      outdir: folder,
      bundle: true,
      format: 'iife',
      logLevel: 'warning',
    }),
    cp(testPage, join(folder, 'testPage'), { recursive: true }),
    writeFile(join(folder, 'package.json'), '{ "version": "1.0.0" }'),
  ])
}
