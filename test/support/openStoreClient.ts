/*
 * Builds the program when needed, then connects a store client to a forked process and remembers
 * that process's id for `crash`.
 */
import { execFileSync } from 'node:child_process'
import { join, resolve } from 'node:path'
import { onTestFinished } from 'vitest'
import { clock } from '../../src/platform/system/clock.ts'
import { Services } from '../../src/platform/system/Services.ts'
import { RoutineStoreClient } from '../../src/routines/store/RoutineStoreClient.ts'
import { makeTestFolder } from './makeTestFolder.ts'

let isBuilt = false

/** The routine store in its real process, on a real file. `crash` kills the process. */
export async function openStoreClient(
  path?: string,
  options?: ConstructorParameters<typeof RoutineStoreClient>[1],
) {
  // The flag is set only after the build succeeds, so a failed build is tried again on the next
  // call.
  if (!isBuilt) execFileSync(process.execPath, ['scripts/build.js'])
  isBuilt = true
  const databasePath = path ?? join(await makeTestFolder(), 'new', 'routines.sqlite')
  const services = new Services(resolve('dist'))
  let processId: number | undefined
  const fork = services.fork.bind(services)
  // Wraps `fork` before the client exists, so no start is missed. After a restart the id is that
  // of the newest process.
  services.fork = (...program) => {
    const started = fork(...program)
    processId = started.pid
    return started
  }
  const client = new RoutineStoreClient({ services, clock, databasePath }, options)
  onTestFinished(() => client.dispose())
  return {
    client,
    store: client.store,
    path: databasePath,
    // Needs a process that has started. `SIGKILL` cannot be caught, so the process gets no chance
    // to close its database.
    crash: () => process.kill(processId!, 'SIGKILL'),
  }
}
