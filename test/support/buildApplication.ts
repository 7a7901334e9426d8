import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { build } from 'esbuild'
import { processOptions } from '../../scripts/bundles.js'

/** Builds the application as for use, but with a way for tests to ask what its page may ask. */
export function buildApplication() {
  return buildVariant('test/programs/application.ts', 'test/programs/applicationBridge.ts')
}

/** Builds the application as for use, but a test may answer its page, through an `AnswerTable`. */
export function buildAnsweredApplication() {
  return buildVariant('test/programs/answeredApplication.ts', 'src/bridge/bridge.ts')
}

/** Builds the application as for use, but with a key store of its own. */
export function buildTrialApplication() {
  return buildVariant('test/programs/trialApplication.ts', 'src/bridge/bridge.ts')
}

async function buildVariant(mainEntry: string, bridgeEntry: string) {
  execFileSync(process.execPath, ['scripts/build.js'])
  // Inside the project, for the application looks for its own files from here.
  const folder = mkdtempSync(resolve('dist/test-'))
  const unchanged = [
    'main_window',
    'page.js',
    'agent-worker.js',
    'conversation-import-worker.js',
    'document-worker.js',
    'routine-store-worker.js',
    'health-worker.js',
  ]
  for (const name of unchanged) symlinkSync(`../${name}`, join(folder, name))
  const program = join(folder, 'main.js')
  await Promise.all([
    build(processOptions('main', mainEntry, program)),
    build(processOptions('bridge', bridgeEntry, join(folder, 'bridge.js'))),
  ])
  return { program, remove: () => rmSync(folder, { recursive: true, force: true }) }
}
