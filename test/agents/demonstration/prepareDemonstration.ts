import { statSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'esbuild'
import { buildAgents } from '../buildAgents.js'
import { writeWorld } from '../writeWorld.ts'
import { demonstration } from './world.ts'

/** Builds both agents into a folder, with a world for a person who tries Tavrin out. */
export async function prepareDemonstration(folder: string) {
  await buildAgents(folder)
  const world = join(folder, 'world')
  await build({
    entryPoints: ['test/agents/demonstration/rules.ts'],
    outfile: join(world, 'rules.mjs'),
    bundle: true,
    format: 'esm',
    logLevel: 'warning',
  })
  // What was sent and saved today stays; the mailbox of another day would look abandoned.
  const written = statSync(join(world, 'mail.json'), { throwIfNoEntry: false })?.mtime
  if (written?.toDateString() !== new Date().toDateString()) writeWorld(world, demonstration)
  return { claude: join(folder, 'claude'), codex: join(folder, 'codex') }
}
