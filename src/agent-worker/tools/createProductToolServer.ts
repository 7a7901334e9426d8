import type { ProductTool } from '../../shared/runtime/buildToolList.ts'
import type { loadAgentSdk } from '../agentSdk.ts'
import type { MainProcess } from '../MainProcess.ts'
import type { AgentRun } from '../run/AgentRun.ts'
import { productToolHandler } from './productToolHandler.ts'

type AgentSdk = Awaited<ReturnType<typeof loadAgentSdk>>

/** The server through which the model of one run reaches the product, as `mcp__tav__<tool>`. */
export function createProductToolServer(
  sdk: Pick<AgentSdk, 'createSdkMcpServer' | 'tool'>,
  main: Pick<MainProcess, 'requestProductTool'>,
  run: Pick<AgentRun, 'request' | 'traits' | 'emit'>,
  tools: readonly ProductTool[],
) {
  return sdk.createSdkMcpServer({
    name: 'tav',
    version: '1.0.0',
    tools: tools.map(({ name, description, input }) => {
      const handler = productToolHandler({
        main,
        runId: run.request.runId,
        toolName: name,
        onReceipt: (receipt) => run.emit({ type: 'receipt', receipt }),
        onArtifact: (artifact) => {
          // Cards are shown in conversations; other runs have nobody to show them to.
          if (run.traits.mode === 'interactive') run.emit({ type: 'artifact', artifact })
        },
      })
      // The SDK takes a whole record, too, though its types know only the fields: with these alone it
      // would drop unknown ones.
      return sdk.tool(name, description, input as unknown as typeof input.shape, handler)
    }),
  })
}
