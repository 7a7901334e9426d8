/*
 * Makes a single further attempt at a result that failed validation. If its outer shape is usable,
 * the model corrects the result itself; if not, it may rebuild it from saved evidence where the
 * pass allows that. The new answer must satisfy the schema and a check against what it was made
 * from. Undefined means that no acceptable result came out, which analyseBatch turns into an
 * error.
 */
import * as z from 'zod'
import { RoutineStageError } from '../../../runtime/RoutineStageError.ts'
import { claimRetryOrYield } from '../../../runtime/stages/stageBudgets.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import {
  EvidenceUnavailableError,
  WorkspaceSaveError,
} from '../../../shared/errors/storageErrors.ts'
import { escapeOutsideText } from '../../../shared/outsideText.ts'
import type { CapturePass } from '../CapturePass.ts'
import {
  type CaptureResult,
  captureResultContractSchema,
  captureResultEnvelopeSchema,
  captureResultSchema,
} from '../captureRecords.ts'
import { quotedWords, timestampMatches } from '../observations.ts'
import { reportCaptureValidationIssues } from '../reportCaptureValidationIssues.ts'
import { TaskCaptureContinuation } from '../TaskCaptureContinuation.ts'
import {
  type CaptureContext,
  captureInstructions,
  captureRepairInstructions,
  reconstructionInstructions,
} from './captureInstructions.ts'
import type { EvidenceBatch } from './EvidenceBatch.ts'

/**
 * Compared with the string length before escaping, so it counts UTF-16 units and not bytes.
 */
const longestContent = 16_000_000

interface InvalidAnswer {
  structured: unknown
  error: z.ZodError
}

/** Asks once more for a valid answer, without a new look at the sources. Nothing when there is none. */
export async function repairCaptureResult(
  pass: CapturePass,
  batch: EvidenceBatch,
  context: CaptureContext,
  { structured, error }: InvalidAnswer,
): Promise<CaptureResult | undefined> {
  const { observations } = batch
  const envelope = captureResultEnvelopeSchema.safeParse(structured).data
  // Rebuilding needs a pass confined to saved evidence and a template on every observation; a
  // single one without it rules this out.
  const mayReconstruct =
    pass.savedEvidenceOnly && observations.every(({ evidenceTemplate }) => evidenceTemplate)
  if (!envelope && !mayReconstruct) return undefined
  const content = await pass.serializer.stringify(
    envelope
      ? structured
      : {
          previousOutput: structured,
          ...pass.range,
          observations: observations.map(({ evidenceTemplate: evidence, output, segments }) => ({
            evidence,
            content: output,
            segments,
          })),
        },
  )
  if (content.length > longestContent) return undefined

  // Checked on both sides of the claim, since the pass may cease to be current while the claim is
  // awaited.
  await pass.assertCurrent()
  // The claim is tied to this batch's answer key, so another batch or a changed plan makes a claim
  // of its own.
  await claimRetryOrYield(pass.execution, pass.signal, {
    evidenceRevision: batch.answerKey(),
    implementationRevision: 'task-capture-format-repair-2-role-contract',
  })
  await pass.assertCurrent()
  pass.reserve('repair')
  let answer: unknown
  try {
    answer = await pass.ask('repair', {
      prompt: envelope
        ? captureRepairInstructions(error)
        : `${captureInstructions(context)}\n${reconstructionInstructions}`,
      outputSchema: z.toJSONSchema(captureResultContractSchema, { io: 'input' }),
      contexts: [
        {
          label: envelope ? 'Task Capture result to repair' : 'Saved Task Capture source evidence',
          detail: 'Previously collected result; no source rereads permitted',
          content: escapeOutsideText(content),
        },
      ],
    })
  } catch (failure) {
    // These failures carry a meaning for the caller and pass through. Others end as undefined, and
    // analyseBatch then reports the original validation error as the cause.
    if (isKnown(failure)) throw failure
    return undefined
  }
  const { data: result, error: invalid } = captureResultSchema.safeParse(answer)
  if (!result) {
    reportCaptureValidationIssues(invalid, 'repair')
    return undefined
  }
  // A correction must keep the number of proposals: three in and two out is refused. A
  // reconstruction has no such count, so each proposal and participant needs one observation that
  // holds its quote and also matches its timestamp.
  const isFaithful = envelope
    ? result.proposals.length === envelope.proposals.length
    : [...result.proposals, ...result.todayParticipants].every(({ quote, sourceOccurredAt }) =>
        observations.some(
          (one) => quotedWords(quote, one) && timestampMatches(sourceOccurredAt, one, quote),
        ),
      )
  return isFaithful ? result : undefined
}

function isKnown(failure: unknown) {
  return (
    failure instanceof RoutineStageError ||
    failure instanceof TaskCaptureContinuation ||
    failure instanceof ProductError ||
    failure instanceof EvidenceUnavailableError ||
    failure instanceof WorkspaceSaveError
  )
}
