/*
 * Runs one structured generation over the evidence and returns priorities whose evidence ids were
 * all supplied. The output schema is built for each request and both checks the ids and restores
 * the quotes, so callers receive the finished value. The configuration goes to the caller
 * separately, through a callback.
 */
import type { RoutineExecutionContext } from '../../routines/handlers/RoutineHandler.ts'
import type { AiStageRegistry } from '../../runtime/stages/runAiStage.ts'
import { runStructuredGeneration } from '../../runtime/stages/runStructuredGeneration.ts'
import { AgentRunBudgets, remainingTime } from '../../runtime/stages/stageBudgets.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { restoreOutsideText } from '../../shared/outsideText.ts'
import type { RunConfiguration, RunProfile } from '../../shared/records/runProfiles.ts'
import {
  type PictureEvidence,
  type PrioritiesGeneratorOutput,
  prioritiesGeneratorOutputSchema,
} from '../../shared/records/workingPicture.ts'
import { prioritiesPrompt } from './prioritiesPrompt.ts'

interface Needs {
  registry: AiStageRegistry
  workspaceId: string
  workspacePath: string
}

interface GenerationRequest {
  localDate: string
  timezone: string
  responsibilities: string
  evidence: PictureEvidence[]
  signal: AbortSignal
  runProfile: RunProfile
  execution: RoutineExecutionContext
  /** What was really used for the run. */
  onConfiguration(configuration: RunConfiguration): void
}

/** Asks the AI for priorities. It gets texts and no tool at all. */
export class PrioritiesGenerator {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async generate(request: GenerationRequest): Promise<PrioritiesGeneratorOutput> {
    const { localDate, timezone, responsibilities, evidence, signal, execution } = request
    // A turn that is already aborted stops before a prompt is built or a run begins.
    signal.throwIfAborted()
    const { registry, workspaceId, workspacePath } = this.#needs
    // The time limit takes account of what the execution has left, not just the budget of the
    // stage. The evidence revision covers date, timezone and responsibilities too, so a change in
    // one of them changes it even when the sources stay the same.
    const { value, configuration } = await runStructuredGeneration(registry, {
      workspaceId,
      workspacePath,
      mode: 'library-analysis',
      signal,
      profile: request.runProfile,
      stage: 'classification',
      timeoutMs: remainingTime(AgentRunBudgets.classification.timeoutMs, execution),
      context: execution,
      evidenceRevision: sha256Hex(
        JSON.stringify([localDate, timezone, responsibilities, evidence]),
      ),
      implementationRevision: 'priorities-output-repair-1',
      prompt: prioritiesPrompt(request),
      schema: outputSchemaFor(evidence),
    })
    // Reported only once the generation has succeeded; if it throws, the callback is not called
    // from here.
    if (configuration) request.onConfiguration(configuration)
    return value
  }
}

function outputSchemaFor(evidence: PictureEvidence[]) {
  // Depends on the request: with evidence `a` and `b`, a priority that cites `c` does not pass the
  // schema. A priority that cites nothing passes this check.
  const known = new Set(evidence.map(({ id }) => id))
  // The ids are checked before the transform, which then changes the quotes alone.
  return prioritiesGeneratorOutputSchema
    .refine(
      ({ priorities }) =>
        priorities.every(({ evidenceIds }) => evidenceIds.every((id) => known.has(id))),
      {
        path: ['priorities', 'evidenceIds'],
        error: 'Priority references must match the supplied evidence.',
      },
    )
    .transform(({ priorities, ...rest }) => ({ ...rest, priorities: priorities.map(withQuotes) }))
}

/** The quotes as they stand in the sources. */
function withQuotes<Grounded extends PrioritiesGeneratorOutput['priorities'][number]>(
  priority: Grounded,
): Grounded {
  // `groundPriorities` later looks for each quote literally in the evidence text. A quote left in
  // the form used for outside text could miss its source there and be dropped.
  const grounding = priority.grounding.map(({ evidenceId, quote }) => ({
    evidenceId,
    quote: restoreOutsideText(quote),
  }))
  return { ...priority, grounding }
}
