import { startDiagnostics } from '../../src/main/diagnostics/startDiagnostics.ts'
import { makeStandInDesktop } from '../support/makeStandInDesktop.ts'

// A main process for tests that fails, soon after its start, where nobody catches it, while its log is
// being written.
const { desktop } = makeStandInDesktop(process.argv[2]!)
const { logger, started } = startDiagnostics(desktop, () => {})
await started
setTimeout(() => {
  logger.emit('worker.ready')
  void logger.flush()
  throw new RangeError('Nobody catches this.')
})
