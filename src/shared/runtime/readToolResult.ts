import { asMap } from '../asMap.ts'
import { type ActionReceipt, actionReceiptSchema } from '../records/actionPolicy.ts'
import { parseArtifactList } from '../records/deliverables.ts'
import { libraryReferenceSchema } from '../records/library.ts'
import { localImageResultSchema, localToolNameSchema } from '../records/localTools.ts'
import type { ArtifactReference } from '../records/runs.ts'
import { buildMemoryArtifact } from './buildMemoryArtifact.ts'

/** What a call of one of Tavrin's tools gives to whom. */
interface ToolResult {
  /** For the model. */
  content: { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string }
  receipt?: ActionReceipt
  /** The cards that the user sees. */
  artifacts: ArtifactReference[]
}

/** Takes apart what the main process answered to a tool call. An image without pixels fails. */
export function readToolResult(toolName: string, input: unknown, result: unknown): ToolResult {
  const { actionReceipt, result: answer } = asMap(result) ?? {}
  const receipt = actionReceiptSchema.safeParse(actionReceipt).data
  const artifacts = artifactsOf(toolName, input, result)
  if (toolName === 'file_view_image') {
    const { data, mimeType } = localImageResultSchema.parse(asMap(answer)?.image)
    return { content: { type: 'image', data, mimeType }, receipt, artifacts }
  }
  // What a source says may look like a receipt, so that it always comes wrapped.
  const isWrapped =
    toolName === 'connector_tool_call' || localToolNameSchema.safeParse(toolName).success
  const shown = receipt || isWrapped ? answer : result
  return { content: { type: 'text', text: JSON.stringify(shown ?? null) }, receipt, artifacts }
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
