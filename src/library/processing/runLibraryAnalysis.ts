import * as z from 'zod'
import { type AiStageRegistry, runAiStage } from '../../runtime/stages/runAiStage.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { RunAttachment } from '../../shared/records/runRequests.ts'

export interface AnalysisWorkspace {
  workspaceId: string
  workspacePath: string
}

interface Request<Record extends z.ZodType> {
  workspace: AnalysisWorkspace
  prompt: string
  /** What the answer must be. */
  record: Record
  context?: RunAttachment
  signal?: AbortSignal
}

/** What a picture or some pages of a PDF show. */
export const visionTranscriptionSchema = z.object({
  segments: z
    .array(
      z.object({
        /** Within the attached file, from 1; null for a picture. */
        page: z.int().min(1).nullable(),
        text: z.string().max(100_000),
      }),
    )
    .max(1000),
  truncated: z.boolean(),
})
export type VisionTranscription = z.infer<typeof visionTranscriptionSchema>

/** Asks the model one question about a document. */
export async function runLibraryAnalysis<Record extends z.ZodType>(
  runtime: AiStageRegistry,
  { workspace, prompt, record, context, signal }: Request<Record>,
): Promise<z.output<Record>> {
  const { value } = await runAiStage(runtime, {
    ...workspace,
    mode: 'library-analysis',
    prompt,
    outputSchema: libraryOutputSchema(record),
    signal,
    ...(context && { contexts: [context] }),
  })
  return record.parse(value)
}

/** The same record always has the same id. */
export function libraryOutputSchema(record: z.ZodType) {
  const schema = z.toJSONSchema(record)
  return { ...schema, $id: `tav-library-${sha256Hex(JSON.stringify(schema)).slice(0, 16)}` }
}
