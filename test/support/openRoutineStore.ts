import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { OpenStore } from '../../src/routine-store-worker/OpenStore.ts'
import type { RoutineStore } from '../../src/shared/node/routineStore/RoutineStoreOperations.ts'
import { makeTestFolder } from './makeTestFolder.ts'

/** The routine store on a real file, in the test's own process. */
export async function openRoutineStore(path?: string) {
  const file = path ?? join(await makeTestFolder(), 'new', 'routines.sqlite')
  const open = new OpenStore(file)
  onTestFinished(() => open.database.close())
  /** As services get it: records are copied on their way. */
  const store = new Proxy({} as RoutineStore, {
    get(_, name: string) {
      if (!Object.hasOwn(open.operations, name)) return undefined
      return async (...args: unknown[]) => {
        const answer = await open.run(name, structuredClone(args))
        return structuredClone('value' in answer ? answer.value : undefined)
      }
    },
  })
  return { path: file, store, database: open.database, operations: open.operations }
}
