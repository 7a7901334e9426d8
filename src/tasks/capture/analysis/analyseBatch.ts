/*
 * Produces the result for one evidence batch while asking the model as seldom as possible. A saved
 * answer is looked up first; without one the model is asked and its raw answer is stored before it
 * is validated. A valid answer is returned as it is, while an invalid one goes through a repair
 * whose outcome replaces the stored answer. Reading and writing both go through SavedAnswer, keyed
 * by the batch's plan and index, so a later turn with the same plan resumes where this one
 * stopped.
 */
import * as z from 'zod'
import { RoutineStageError } from '../../../runtime/RoutineStageError.ts'
import { hasTimeForStage } from '../../../runtime/stages/stageBudgets.ts'
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import { extractRetryNotBefore } from '../../../shared/errors/extractRetryNotBefore.ts'
import { parseJson } from '../../../shared/parseJson.ts'
import type { CapturePass } from '../CapturePass.ts'
import {
  type CaptureResult,
  captureRecoveryCheckpointSchema,
  captureResultContractSchema,
  captureResultSchema,
} from '../captureRecords.ts'
import { reportCaptureValidationIssues } from '../reportCaptureValidationIssues.ts'
import { savingStage } from '../staging/stageFailure.ts'
import { TaskCaptureContinuation } from '../TaskCaptureContinuation.ts'
import { type CaptureContext, captureInstructions } from './captureInstructions.ts'
import type { EvidenceBatch } from './EvidenceBatch.ts'
import { renderUntrustedEvidence } from './renderUntrustedEvidence.ts'
import { repairCaptureResult } from './repairCaptureResult.ts'

/** A run that answered in no usable form: what it has read may still be put into one. */
const unconfirmedOutputCodes = [
  'invalid-output',
  'invalid-structured-output',
  'structured-output-missing',
  'structured-output-retries-exhausted',
]

/** What the model finds in a batch. Its answer is saved at once, for it costs minutes. */
export async function analyseBatch(
  pass: CapturePass,
  batch: EvidenceBatch,
): Promise<CaptureResult> {
  // With nothing to read, no stage is reserved, no model is asked and no answer is stored.
  if (batch.observations.length === 0) return { proposals: [], todayParticipants: [] }
  const answer = new SavedAnswer(pass, batch)
  const saved = await answer.read()
  const context = await contextOf(pass)
  // Tells below whether a later turn can pick the answer up from storage, which decides between a
  // continuation and an error.
  let isSaved = saved !== undefined
  let structured = saved
  if (!isSaved) {
    pass.reserve('capture')
    structured = await askModel(pass, batch, context)
    // Saved before validation, so that even an invalid answer survives: the next turn reads it and
    // goes straight to the repair.
    isSaved = await answer.save(structured)
  }
  const result = captureResultSchema.safeParse(structured)
  if (result.success) return result.data

  reportCaptureValidationIssues(result.error, 'result')
  if (!hasTimeForStage(pass.execution, 'repair')) {
    // Stopping here loses nothing, since the answer is stored and the next turn starts from it.
    if (isSaved) throw new TaskCaptureContinuation(pass.range, pass.configuration, 'before repair')
    // A failed write is reported as itself. Where the pass has no stages, save returns false and
    // leaves failure unset, so the budget error below is thrown instead.
    if (answer.failure) throw answer.failure
    const message = 'The unfinished result could not be checkpointed before its repair stage.'
    throw new RoutineStageError('budget-reached', message)
  }
  const repaired = await repairCaptureResult(pass, batch, context, {
    structured,
    error: result.error,
  })
  if (!repaired)
    throw new Error('Task Capture result remained invalid after repair', { cause: result.error })
  // Overwrites the invalid answer under the same key. A failed save does not matter to this turn,
  // as the repaired result is returned anyway.
  await answer.save(repaired)
  return repaired
}

async function contextOf({ needs, request, range, isHistorical, now }: CapturePass) {
  return {
    range,
    historical: isHistorical,
    trigger: request.trigger,
    now,
    user: await needs.user(request.profile),
    timezone: needs.timezone(),
  }
}

async function askModel(pass: CapturePass, batch: EvidenceBatch, context: CaptureContext) {
  const { observations } = batch
  try {
    return await pass.ask('capture', {
      prompt: captureInstructions(context),
      outputSchema: z.toJSONSchema(captureResultContractSchema, { io: 'input' }),
      contexts: [
        {
          label: 'Saved source evidence',
          detail: `${observations.length} authorized records`,
          content: renderUntrustedEvidence(observations, context.timezone),
        },
      ],
    })
  } catch (failure) {
    // A failure that names a time for the next try is thrown on, and so is one in a pass that is
    // not limited to saved evidence.
    const isUnconfirmed =
      failure instanceof RoutineStageError &&
      unconfirmedOutputCodes.includes(failure.failureCode) &&
      !extractRetryNotBefore(failure) &&
      pass.savedEvidenceOnly
    if (!isUnconfirmed) throw failure
    // Stands in for the answer and is saved like one, so that the question is not put again;
    // repairCaptureResult can then rebuild the result from the evidence.
    return { unconfirmedOutput: null }
  }
}

/** The answer about one batch, valid or not. */
export class SavedAnswer {
  /** Why it could not be saved. */
  failure: unknown
  #pass: CapturePass
  #batch: EvidenceBatch

  constructor(pass: CapturePass, batch: EvidenceBatch) {
    this.#pass = pass
    this.#batch = batch
  }

  /** Nothing when there is none that can be read. */
  async read(index?: number): Promise<unknown> {
    // Without an index, answerKey falls back to the batch's own: for batch 2, read() finds the
    // answer of batch 2 and read(0) that of the first.
    try {
      const text = await this.#pass.stages?.read(this.#batch.answerKey(index))
      if (!text) return undefined
      return captureRecoveryCheckpointSchema.parse(parseJson(text)).structured
    } catch (failure) {
      // Checked first, so that a pass that is no longer current stops here instead of taking the
      // failure for a missing answer.
      await this.#pass.assertCurrent()
      diagnostics.capture('routine.checkpoint', failure, { stage: 'read' })
      return undefined
    }
  }

  async save(structured: unknown) {
    const { stages, range, serializer } = this.#pass
    if (!stages) return false
    await this.#pass.assertCurrent()
    const { observations } = this.#batch
    try {
      // Range and observations are stored beside the answer, though read hands back the structured
      // part alone.
      const text = await serializer.stringify({ ...range, structured, observations })
      await savingStage(async () => stages.write(this.#batch.answerKey(), text))
    } catch (failure) {
      await this.#pass.assertCurrent()
      this.failure = failure
      diagnostics.capture('routine.checkpoint', failure, { stage: 'storage' })
      return false
    }
    // The write takes time, so the pass is checked again before the answer counts as saved.
    await this.#pass.assertCurrent()
    return true
  }
}
