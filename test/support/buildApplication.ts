import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { build } from 'esbuild'
import { processOptions } from '../../scripts/bundles.js'

/** Builds the application as for use, but with a way for tests to ask what its page may ask. */
export async function buildApplication() {
  execFileSync(process.execPath, ['scripts/build.js'])
  // Inside the project, for the application looks for its own files from here.
  const folder = mkdtempSync(resolve('dist/test-'))
  for (const name of ['main_window', 'page.js']) symlinkSync(`../${name}`, join(folder, name))
  const program = join(folder, 'main.js')
  const bridge = join(folder, 'bridge.js')
  await Promise.all([
    build(processOptions('main', 'test/programs/application.ts', program)),
    build(processOptions('bridge', 'test/programs/applicationBridge.ts', bridge)),
  ])
  return { program, remove: () => rmSync(folder, { recursive: true }) }
}
