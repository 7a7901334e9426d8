import { serveRequests } from '../platform/service/serveRequests.ts'
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import {
  routineStoreProtocol,
  type StoreAnswer,
} from '../shared/node/routineStore/routineStoreProtocol.ts'
import { OpenStore } from './OpenStore.ts'
import { storeFailure } from './storeFailure.ts'

// The process that keeps what the routines of a workspace must not lose. It ends with the main
// process; everything that it serves is in the file.

let store: OpenStore | undefined

serveRequests('routines', {
  protocol: routineStoreProtocol,
  oneAtATime: true,
  handlers: {
    open: (path) =>
      answer(async () => {
        store ??= new OpenStore(path)
        return store.run('revision', [])
      }),
    run: ({ operation, args }) =>
      answer(async () => {
        if (!store) throw new Error('The routine store is not open.')
        return store.run(operation, args)
      }),
  },
})

async function answer(work: () => Promise<StoreAnswer>): Promise<StoreAnswer> {
  try {
    return await work()
  } catch (failure) {
    diagnostics.capture('routine.failed', failure, { stage: 'storage' })
    return storeFailure(failure)
  }
}
