import { buildControlledToolFailure } from '../../shared/errors/controlledToolFailure.ts'
import type { ActionReceipt } from '../../shared/records/actionPolicy.ts'
import type { ArtifactReference } from '../../shared/records/runs.ts'
import { readToolResult } from '../../shared/runtime/readToolResult.ts'
import type { MainProcess } from '../MainProcess.ts'

interface Needs {
  main: Pick<MainProcess, 'requestProductTool'>
  runId: string
  toolName: string
  onReceipt(receipt: ActionReceipt): void
  onArtifact(artifact: ArtifactReference): void
}

/** Answers the model's calls of one product tool; the main process does the work. */
export function productToolHandler({ main, runId, toolName, onReceipt, onArtifact }: Needs) {
  return async (input: Record<string, unknown>) => {
    let result: unknown
    try {
      result = await main.requestProductTool(runId, toolName, input)
    } catch (failure) {
      const text = JSON.stringify(buildControlledToolFailure(failure))
      return { isError: true, content: [{ type: 'text' as const, text }] }
    }

    // Before the events: a result that cannot be shown must not leave a card or receipt behind.
    const { content, receipt, artifacts } = readToolResult(toolName, input, result)
    for (const artifact of artifacts) onArtifact(artifact)
    if (receipt) onReceipt(receipt)
    return { content: [content] }
  }
}
