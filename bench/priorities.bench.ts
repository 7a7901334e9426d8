/*
 * Measures how much time a turn of priorities adds to the model's own, in a workspace of 5,000
 * memories. The model is replaced by a pause, and the floor is that same pause alone.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { WorkspaceWriteCoordinator } from '../src/workspace/coordination/WorkspaceWriteCoordinator.ts'
import { MemoryRepository } from '../src/workspace/repository/MemoryRepository.ts'
import { makePriorities } from '../test/support/makePriorities.ts'
import { makeWorkspace } from './makeWorkspace.ts'
import { medianTimes, report } from './report.ts'

// Real models take ten times as long.
const modelMs = 1000
const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
// Removes the folder synchronously, since an exit handler cannot wait for anything.
process.on('exit', () => rmSync(folder, { recursive: true }))
const root = join(folder, 'Work')
await makeWorkspace(root, 5000)
const writes = new WorkspaceWriteCoordinator(30_000, join(folder, 'turns'))
const memory = new MemoryRepository({ writes })
await memory.open(root)
// One search beforehand keeps the cost of the first out of the measurement.
await memory.search({ text: 'a' })

const { picture, world, model, turn } = makePriorities(memory)
world.sources = Array.from({ length: 20 }, (_, index) => ({
  id: `source-${index}`,
  sourceId: 'folder',
  kind: 'document',
  title: `Source ${index}`,
  text: `Could you decide about number ${index} by tomorrow? ${'More words. '.repeat(1000)}`,
  revision: `${index}`,
}))
model.think = async () => void (await pause(modelMs))
await picture.initialize()
const [prepared, asked] = await medianTimes(
  5,
  async () => {
    // Otherwise nobody would be asked.
    world.sources[0]!.revision += 'a'
    await picture.invalidate()
    await turn()
  },
  () => pause(modelMs),
)
// With a pause of 1,000 ms, an aim of 1.2 leaves about 200 ms for everything around the model.
report('Priorities among 5,000 memories, against the one AI run for them', prepared, asked, 1.2)
