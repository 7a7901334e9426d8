import { asMap } from '../../shared/asMap.ts'
import { buildControlledToolFailure } from '../../shared/errors/controlledToolFailure.ts'
import { type ActionReceipt, actionReceiptSchema } from '../../shared/records/actionPolicy.ts'
import { parseArtifactList } from '../../shared/records/deliverables.ts'
import { libraryReferenceSchema } from '../../shared/records/library.ts'
import { localImageResultSchema, localToolNameSchema } from '../../shared/records/localTools.ts'
import type { ArtifactReference } from '../../shared/records/runs.ts'
import { buildMemoryArtifact } from '../../shared/runtime/buildMemoryArtifact.ts'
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
      return { isError: true, content: [textBlock(buildControlledToolFailure(failure))] }
    }

    const { actionReceipt, result: answer } = asMap(result) ?? {}
    const receipt = actionReceiptSchema.safeParse(actionReceipt).data
    // Before the events: a result that cannot be shown must not leave a card or receipt behind.
    const content = contentFor(toolName, receipt ? answer : result, answer)

    for (const artifact of artifactsOf(toolName, input, result)) onArtifact(artifact)
    if (receipt) onReceipt(receipt)
    return { content: [content] }
  }
}

function contentFor(toolName: string, shown: unknown, answer: unknown) {
  if (toolName === 'file_view_image') {
    const { data, mimeType } = localImageResultSchema.parse(asMap(answer)?.image)
    return { type: 'image' as const, data, mimeType }
  }
  return textBlock(localToolNameSchema.safeParse(toolName).success ? answer : shown)
}

function artifactsOf(toolName: string, input: unknown, result: unknown): ArtifactReference[] {
  const document = toolName === 'library_show' && libraryReferenceSchema.safeParse(result).data
  const memory = buildMemoryArtifact(toolName, input, result)
  return [
    ...(document ? [document] : []),
    ...(memory ? [memory] : []),
    ...parseArtifactList(result),
  ]
}

function textBlock(value: unknown) {
  return { type: 'text' as const, text: JSON.stringify(value ?? null) }
}
