import { startDiagnostics } from '../../src/main/diagnostics/startDiagnostics.ts'
import { makeStandInDesktop } from '../support/makeStandInDesktop.ts'

// A main process for tests that fails, soon after its start, where nobody catches it.
const { desktop } = makeStandInDesktop(process.argv[2]!)
await startDiagnostics(desktop, () => {}).started
setTimeout(() => {
  throw new RangeError('Nobody catches this.')
})
