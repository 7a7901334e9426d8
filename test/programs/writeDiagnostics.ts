import { DiagnosticLogger } from '../../src/shared/node/diagnostics/DiagnosticLogger.ts'
import { DiagnosticLogStore } from '../../src/shared/node/diagnostics/DiagnosticLogStore.ts'
import { makeEnvironment } from '../support/diagnostics.ts'

// A child process for the tests of the log: records numbered events under its operation's id, and
// tells how many of them are surely written.
const [folder = '', operationId = '', rounds] = process.argv.slice(2)
const operations = new Set<string>()
const limits = { retentionMs: 604_800_000, totalBytes: 10_485_760, segmentBytes: 4000 }
const store = new DiagnosticLogStore(folder, { operations, limits })
const logger = new DiagnosticLogger({ store, operations, environment: makeEnvironment() })
await logger.start()

let count = 0
for (let round = 0; round < Number(rounds); round++) {
  logger.withContext({ operationId }, () => {
    for (let event = 0; event < 5; event++) logger.emit('worker.ready', { count: count++ })
  })
  await logger.flush()
  process.send?.(count)
}
await logger.close()
process.disconnect?.()
