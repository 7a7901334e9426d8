import { connectMainProcess } from '../platform/service/connectMainProcess.ts'
import { agentWorkerInboundMessageSchema } from '../shared/records/agentWorkerProtocol.ts'
import { loadAgentSdk } from './agentSdk.ts'
import { readModelCatalog } from './catalogs/readModelCatalog.ts'
import { readSkillCatalog } from './catalogs/readSkillCatalog.ts'
import { readUsage } from './catalogs/readUsage.ts'
import { endChildren, followChildren } from './endChildren.ts'
import { MainProcess } from './MainProcess.ts'
import { type ActiveRuns, abandonRuns, cancelRun, runAgent } from './run/runAgent.ts'

// The process that runs the model turns. It serves until the main process ends it.

const main = new MainProcess()
const activeRuns: ActiveRuns = new Map()

followChildren()
// Ended by a signal alone, the process would leave its agents at work.
process.on('SIGTERM', () => process.exit())
process.on('exit', () => {
  endChildren()
  abandonRuns(activeRuns)
})

connectMainProcess('agent', {
  connected(port) {
    main.connect(port)
    // Whoever has started this process will need it, and hears then of a failure.
    loadAgentSdk().catch(() => {})
  },
  receive: handleWorkerMessage,
})

/** Resolves when the work is done. Nobody waits for it, so that every message is taken at once. */
async function handleWorkerMessage(received: unknown) {
  const { data: message } = agentWorkerInboundMessageSchema.safeParse(received)
  switch (message?.type) {
    case 'ping':
      return main.postToMain({ type: 'pong', nonce: message.nonce })
    case 'start':
      return runAgent(message.request, message.executablePath, { main, activeRuns })
    case 'cancel':
      return cancelRun(message.runId, activeRuns)
    case 'model-catalog':
      return readModelCatalog(main, message)
    case 'skill-catalog':
      return readSkillCatalog(main, message)
    case 'usage':
      return readUsage(main, message)
    case 'tool-response':
    case 'policy-response':
    case 'action-outcome-response':
      return main.settle(message)
  }
}
