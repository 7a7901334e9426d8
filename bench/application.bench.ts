/*
 * Times the start of the built application with a workspace of 10,000 documents, against reading
 * and hashing the same documents directly. The settings name the workspace before any start, so
 * the application opens it by itself. The starts share one data folder, and what the untimed first
 * one leaves there serves the later ones.
 */
import { fork } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { SettingsStore } from '../src/main/settings/SettingsStore.ts'
import { buildApplication } from '../test/support/buildApplication.ts'
import { prepareStart } from '../test/support/prepareStart.ts'
import { makeWorkspace } from './makeWorkspace.ts'
import { medianTimes, report } from './report.ts'
import { firstStartMs, startAsUser } from './starts.ts'

const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
// Exit handlers cannot wait for promises, hence the synchronous removal. It also runs when a
// measurement throws.
process.on('exit', () => rmSync(folder, { recursive: true }))
const workspace = join(folder, 'Work')
const userData = join(folder, 'data')
const { program, remove } = await buildApplication()
process.on('exit', remove)
await makeWorkspace(workspace, 10_000)
await new SettingsStore(join(userData, 'settings.json')).setActiveWorkspace(workspace, true)

await measureStart()

async function measureStart() {
  // The first start makes the browser's profile, and gives ids to the documents of other programs.
  const stopFirst = await startApplication()
  await wait(firstStartMs)
  await stopFirst()
  const [start, reading] = await medianTimes(5, startApplication, readPlainly)
  report('Start until 10,000 documents are open, against reading them', start, reading)
}

/** Resolves when the page knows the open workspace; answers how to end the application. */
async function startApplication() {
  const child = fork(startAsUser, [program, '--headless', `--user-data-dir=${userData}`], {
    env: prepareStart(userData),
  })
  // The first message says that the child can be asked. The answer to the question sent next is
  // the second one, so the two waits must keep this order.
  await once(child, 'message')
  child.send({ id: 1, channel: 'workspace.current', payload: {} })
  const [{ value }] = await once(child, 'message')
  // Without this check, a start that opened another workspace would still give a plausible time.
  if (value.path !== workspace) throw new Error('The workspace did not open.')
  return async () => {
    child.kill()
    await once(child, 'exit')
  }
}

function readPlainly() {
  for (const entry of readdirSync(join(workspace, 'vault'), { recursive: true })) {
    // A recursive listing gives paths relative to the vault, so they are joined to it again.
    const path = join(workspace, 'vault', String(entry))
    if (path.endsWith('.md')) createHash('sha256').update(readFileSync(path, 'utf8')).digest('hex')
  }
}
