import { setTimeout as wait } from 'node:timers/promises'
import { diagnostics } from '../../src/shared/diagnostics/DiagnosticsFacade.ts'
import {
  installWorkerDiagnostics,
  runInDiagnosticContext,
} from '../../src/shared/node/diagnostics/installWorkerDiagnostics.ts'

// A background process for tests, which serves one request and then fails where nobody catches it.
const parent = { post: (message: unknown) => process.send?.(message) }
installWorkerDiagnostics('agent', { post() {} })
installWorkerDiagnostics('agent', parent)

const diagnosticContext = { operationId: '7d444840-9dc0-41d1-b245-5ffdce74fad2' }
await runInDiagnosticContext({ diagnosticContext }, async () => {
  await wait(5)
  diagnostics.emit('runtime.run')
})
setTimeout(() => {
  throw new RangeError('Nobody catches this.')
})
