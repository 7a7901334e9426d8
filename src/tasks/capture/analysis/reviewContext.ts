/*
 * Connects the review of source threads to this pass: it supplies the evidence, the checks and the
 * questions to the model, while reviewSourceThreads runs the review. Which observations support a
 * proposal is worked out beforehand, so that the review can look it up synchronously. Both first
 * questions and repairs go through askAboutPage, which differs between them in stage, prompt and
 * one added context.
 */
import * as z from 'zod'
import { claimRetryOrYield } from '../../../runtime/stages/stageBudgets.ts'
import type { CapturePass } from '../CapturePass.ts'
import type { CaptureObservation, CaptureProposal } from '../captureRecords.ts'
import { matchingObservations, quotedWords, timestampMatches } from '../observations.ts'
import {
  type ReviewPage,
  reviewSourceThreads,
  threadReviewDecisionsSchema,
} from '../staging/reviewSourceThreads.ts'
import { reviewInstructions, reviewRepairInstructions } from './captureInstructions.ts'
import type { EvidenceBatch } from './EvidenceBatch.ts'
import { renderUntrustedEvidence } from './renderUntrustedEvidence.ts'

/**
 * In bytes of UTF-8; a previous output of exactly this size is still sent.
 */
const longestPrevious = 65_536

/** Takes out what another part of a long source shows to be done, and marks what is unclear. */
export async function reviewContext(
  pass: CapturePass,
  batch: EvidenceBatch,
  proposals: CaptureProposal[],
) {
  const { observations, fragments, plan, keyOf } = batch
  const supporting = new Map<CaptureProposal, CaptureObservation[]>()
  for (const proposal of proposals) {
    // Gives way between proposals, as matching each one against the whole batch may take long.
    await pass.rest()
    supporting.set(proposal, matchingObservations(proposal, observations))
  }
  const timezone = pass.needs.timezone()
  return reviewSourceThreads({
    proposals,
    selected: observations,
    fragments,
    revision: plan,
    stages: pass.stages,
    assertCurrent: () => pass.assertCurrent(),
    // First questions draw on the capture stage and repairs on the repair stage, the same names
    // under which askAboutPage asks.
    reserve: (isRepair) => pass.reserve(isRepair ? 'repair' : 'capture'),
    sourceKey: keyOf,
    // The lookup goes by object identity, so the review must hand back the very proposals and
    // observations it was given; a copied proposal would have no entry and throw.
    matches: (proposal, observation) => supporting.get(proposal)!.includes(observation),
    // Quote and time have to fit the same observation.
    verifies: (quote, time, observation) =>
      quotedWords(quote, observation) !== undefined && timestampMatches(time, observation, quote),
    render: (shown) => renderUntrustedEvidence(shown, timezone),
    quantum: pass.execution.recoveryStrategy === 'split-batch' ? 4 : 16,
    review: (page) => askAboutPage(pass, page),
    // Claims the retry before asking, so a claim that throws leaves the model unasked.
    async repair(page, previous, evidenceRevision) {
      const implementationRevision = 'capture-thread-format-repair-1'
      const question = { evidenceRevision, implementationRevision }
      await claimRetryOrYield(pass.execution, pass.signal, question)
      return askAboutPage(pass, page, { previous })
    },
  })
}

function askAboutPage(
  pass: CapturePass,
  { candidates, evidence }: ReviewPage,
  repair?: { previous: unknown },
) {
  // JSON.stringify gives undefined for an undefined value, and the byte count below needs a
  // string.
  const previous = JSON.stringify(repair?.previous) ?? 'null'
  // Beyond the limit a short marker takes the output's place, so the repair then works from
  // candidates and excerpt alone. Cutting the text instead would leave broken JSON.
  const isLarge = Buffer.byteLength(previous) > longestPrevious
  return pass.ask(repair ? 'repair' : 'capture', {
    prompt: repair ? reviewRepairInstructions : reviewInstructions,
    outputSchema: z.toJSONSchema(threadReviewDecisionsSchema, { io: 'input' }),
    contexts: [
      {
        label: 'Candidate source review',
        detail: 'Private proposed tasks; no placements yet',
        content: JSON.stringify({ candidates }),
      },
      {
        label: 'Acquired source excerpt',
        detail: 'One original source, read-only',
        content: evidence,
      },
      ...(repair
        ? [
            {
              label: 'Saved source-review output',
              detail: 'Derived decisions only; source evidence remains authoritative',
              content: isLarge
                ? JSON.stringify({ discarded: 'oversized-generated-output' })
                : previous,
            },
          ]
        : []),
    ],
  })
}
