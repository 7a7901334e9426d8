import { statSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'esbuild'
import { buildAgents } from '../buildAgents.js'
import { tellStory } from '../story/story.ts'
import { writeWorld } from '../writeWorld.ts'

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
  // As fast as a person reads, and a sign-in that nobody has to end.
  const agent = { pace: 25, signInTakes: 5000 }
  // What was sent and saved today stays; the mailbox of another day would look abandoned.
  const written = statSync(join(world, 'mail.json'), { throwIfNoEntry: false })?.mtime
  if (written?.toDateString() !== new Date().toDateString())
    writeWorld(world, { ...tellStory(), claude: agent, codex: agent })
  return { claude: join(folder, 'claude'), codex: join(folder, 'codex') }
}
