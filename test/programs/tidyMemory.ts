import { rename } from 'node:fs/promises'
import { resolve } from 'node:path'
import { clock as systemClock } from '../../src/platform/system/clock.ts'
import { Services } from '../../src/platform/system/Services.ts'
import { RoutineStoreClient } from '../../src/routines/store/RoutineStoreClient.ts'
import type { RoutineStore } from '../../src/shared/node/routineStore/RoutineStoreOperations.ts'
import { setFileReplacer } from '../../src/shared/node/storage/fileReplacer.ts'
import { WorkspaceWriteCoordinator } from '../../src/workspace/coordination/WorkspaceWriteCoordinator.ts'
import { MemoryRepository } from '../../src/workspace/repository/MemoryRepository.ts'
import { changeEverything, makeTidy } from '../support/nightlyTidy.ts'
import { TestClock } from '../support/TestClock.ts'

// A child process for the tests of recovery: tidies the memory, or settles what a tidy has left. It
// kills itself at the given step, before or after a request to the store or the replacing of a file.
const [task, root = '', turns, databasePath = '', time, lastStep] = process.argv.slice(2)
const services = new Services(resolve('dist'))
const client = new RoutineStoreClient({ services, clock: systemClock, databasePath })
const memory = new MemoryRepository({ writes: new WorkspaceWriteCoordinator(30_000, turns) })
await memory.open(root)

let steps = 0
function takeStep() {
  steps += 1
  if (steps === Number(lastStep)) process.kill(process.pid, 'SIGKILL')
}
setFileReplacer({
  async replace(temporary, target) {
    takeStep()
    await rename(temporary, target)
    takeStep()
  },
})
const store = new Proxy({} as RoutineStore, {
  get:
    (_, name: keyof RoutineStore) =>
    async (...args: never[]) => {
      takeStep()
      const answer = await (client.store[name] as (...args: never[]) => unknown)(...args)
      takeStep()
      return answer
    },
})

const tidy = makeTidy(memory, store, new TestClock(time))
if (task === 'change') await tidy.run(() => changeEverything(memory))
else {
  const failed = await tidy.fail()
  // Each call works for a moment only.
  while ((await tidy.reconcile(failed)).status === 'deferred') {}
}
process.send?.({ steps })
await client.dispose()
process.disconnect()
