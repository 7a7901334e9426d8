import { once } from 'node:events'
import { ProductError } from '../../src/shared/errors/ProductError.ts'
import { WorkspaceWriteCoordinator } from '../../src/workspace/coordination/WorkspaceWriteCoordinator.ts'
import { MemoryRepository } from '../../src/workspace/repository/MemoryRepository.ts'

// A child process for the tests of memory: as soon as it is told to, appends numbered lines to one
// document, again and again where another process was faster, and reports how often that was.
const [root = '', turns, documentId = '', name, count] = process.argv.slice(2)
const memory = new MemoryRepository({ writes: new WorkspaceWriteCoordinator(30_000, turns) })
await memory.open(root)
process.send?.('ready')
await once(process, 'message')

let conflicts = 0
for (let line = 0; line < Number(count); ) {
  const { revision } = await memory.read(documentId)
  try {
    await memory.append(documentId, `${name} ${line}`, revision)
    line += 1
  } catch (failure) {
    if (!(failure instanceof ProductError) || failure.code !== 'conflict') throw failure
    conflicts += 1
  }
}
process.send?.(conflicts)
process.disconnect?.()
