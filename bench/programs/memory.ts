import { WorkspaceWriteCoordinator } from '../../src/workspace/coordination/WorkspaceWriteCoordinator.ts'
import { MemoryRepository } from '../../src/workspace/repository/MemoryRepository.ts'
import { timeOf } from '../report.ts'

/** What the process does when told, once it has opened the workspace. */
export type MemoryOrder = { search: string } | { change: number }

// The application's side of the measurements. Answers first after how many milliseconds the list of
// documents was there, after how many the first search was answered, and how many megabytes the process
// then has; later how long each order took.
const [root = '', turns] = process.argv.slice(2)
const memory = new MemoryRepository({ writes: new WorkspaceWriteCoordinator(30_000, turns) })
const listing = await timeOf(async () => {
  await memory.open(root)
  await memory.list()
})
const searching = await timeOf(() => memory.search({ text: 'a' }))
const notes = await memory.list('note')
process.on('message', async (order: MemoryOrder) => process.send!(await follow(order)))
globalThis.gc!()
process.send!({ listing, opening: listing + searching, megabytes: process.memoryUsage.rss() / 1e6 })

async function follow(order: MemoryOrder) {
  if ('search' in order) return timeOf(() => memory.search({ text: order.search }))
  const { id: documentId, revision, markdown } = await memory.read(notes[order.change]!.id)
  const change = {
    documentId,
    expectedRevision: revision,
    markdown: `${markdown}\nAnother line.\n`,
  }
  return timeOf(() => memory.patch(change))
}
