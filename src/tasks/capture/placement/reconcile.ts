/*
 * Decides for each reviewed proposal whether it becomes a task at once or waits for review.
 * `makeItems` finds the evidence behind a proposal, gathers reasons for doubt and builds a
 * candidate with its cited sources; an empty list of reasons is what allows automatic acceptance.
 * All candidates then go to the suggestions in one call, and the results are matched to them by
 * position. The placements that come back hold ids and fingerprints for the receipt, not the task
 * texts.
 */
import { randomUUID } from 'node:crypto'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { CapturePlacement } from '../../../shared/records/taskCapture.ts'
import {
  type ObligationCandidate,
  type ObligationSource,
  taskScopeEnabled,
} from '../../../shared/records/tasks.ts'
import { normalizeCounterparty, normalizeMatchText } from '../../identityKeys.ts'
import { StatementFingerprints } from '../../StatementFingerprints.ts'
import type { CandidatePlacementResult, PlacementItem } from '../../suggestions/TaskSuggestions.ts'
import type { CapturePass } from '../CapturePass.ts'
import type {
  CaptureObservation,
  CaptureProposal,
  CaptureReviewedReady,
} from '../captureRecords.ts'
import {
  matchingObservations,
  quotedWords,
  sourceIdentity,
  sourceKindOfCapability,
  timestampMatches,
} from '../observations.ts'
import { statementIn } from './proposalStatements.ts'
import { captureReviewReasons } from './reviewReasons.ts'
import { withSendersName } from './withSendersName.ts'

const oldMs = 7 * 24 * 3_600_000

/** Makes tasks of plain promises, and suggestions of the rest: each once, whoever has read it when. */
export async function reconcile(pass: CapturePass, ready: CaptureReviewedReady) {
  const { needs, execution, signal } = pass
  const items = await makeItems(pass, ready)
  await pass.assertCurrent()
  const results = await needs.suggestions.promoteCandidates(items, execution.commitGuard)
  // `placementOf` pairs results and items by index, so with a different count nobody could tell
  // which task came of which proposal. Some may already be stored, hence an uncertain outcome and
  // not a plain failure.
  if (results.length !== items.length) {
    const message = 'The task batch did not return every placement.'
    throw new ProductError('uncertain-outcome', message)
  }
  signal.throwIfAborted()
  const placements = results.map((result, index) => placementOf(result, items[index]!))
  const accepted = placements.flatMap((placement) =>
    placement.kind === 'accepted' ? placement.obligationId : [],
  )
  for (const obligationId of accepted) needs.changed(obligationId)
  const queued = placements.filter(({ kind }) => kind === 'queued').length
  return { placements, accepted, queued }
}

async function makeItems(pass: CapturePass, ready: CaptureReviewedReady) {
  const preferences = await pass.needs.tasks.preferences()
  const fingerprints = new StatementFingerprints()
  // Holds the keys of what this batch accepts by itself. Those tasks are stored only after the
  // loop, so `isKnownTask` can't find them yet.
  const taken = new Set<string>()
  const items: PlacementItem[] = []
  // The index is that of the proposal in `ready`, by which `uncertain` and `statements` are looked
  // up. It runs ahead of `items` as soon as a proposal is skipped.
  for (const [index, given] of ready.proposals.entries()) {
    pass.signal.throwIfAborted()
    await pass.rest()
    if (!taskScopeEnabled(preferences, given.scope)) continue
    const supporting = matchingObservations(given, ready.observations)
    const proposal = withSendersName(given, supporting)
    const sources = sourcesOf(supporting)
    const [primary] = sources
    // No observation says the quote, so there is nothing to cite and the proposal is dropped.
    if (!primary) continue

    // Built after `withSendersName`, so a short and a full name of the same sender give one key.
    // As a JSON array it keeps text and name apart: "a b" with "c" differs from "a" with "b c".
    const key = JSON.stringify([
      normalizeMatchText(proposal.text),
      normalizeMatchText(proposal.counterparty?.displayName ?? ''),
    ])
    const reasons = await captureReviewReasons(proposal, supporting, pass.needs.timezone())
    // Several sources count as unclear even if they agree. Context that isn't stated to be
    // complete or incomplete raises no doubt.
    const isUnclear =
      ready.uncertain.includes(index) ||
      sources.length > 1 ||
      supporting.some(({ contextComplete }) => contextComplete === false)
    if (isUnclear) reasons.push('source-context-unresolved')
    // Only the first source is held against the time, though all of them are cited.
    if (!timestampMatches(proposal.sourceOccurredAt, primary, proposal.quote))
      reasons.push('source-timestamp-unverified')
    // The batch is asked first, which spares a search when the key is already taken.
    if (taken.has(key) || (await isKnownTask(pass, proposal, key)))
      reasons.push('possible-cross-source-duplicate')
    const { historical } = ready.summary
    if (historical || isOld(proposal, primary, pass)) reasons.push('historical-backfill')

    const autoAccept = reasons.length === 0
    // Of two equal proposals without other doubts, the first is accepted and the second goes to
    // review. One that goes to review itself doesn't take the key.
    if (autoAccept) taken.add(key)
    // The statement found earlier in the whole source is preferred. Looking again in this
    // observation is the fallback, for example for one without an evidence template, which has no
    // source identity to match.
    const cited = sources.map((observation) => {
      const statement =
        ready.statements[index]?.find(({ source }) => source === sourceIdentity(observation)) ??
        statementIn(proposal, observation)
      const { sourceId = '' } = observation.evidenceTemplate ?? {}
      const fingerprint = fingerprints.next(statement, sourceId, proposal.sourceOccurredAt)
      return { ...sourceOf(proposal, observation), fingerprint }
    })
    items.push({ candidate: candidateOf(proposal, cited, reasons, pass.now), autoAccept })
  }
  return items
}

/** One for each source that says it; without any that is known, the first reading. */
function sourcesOf(supporting: readonly CaptureObservation[]) {
  // The first observation stands for its source, so matching order decides which is primary. Those
  // without an identity are passed over as soon as one source is known, and at most 20 sources are
  // cited.
  const bySource = new Map<string, CaptureObservation>()
  for (const observation of supporting) {
    const source = sourceIdentity(observation)
    if (source && !bySource.has(source)) bySource.set(source, observation)
  }
  const sources = bySource.size > 0 ? [...bySource.values()] : supporting.slice(0, 1)
  return sources.slice(0, 20)
}

async function isKnownTask({ needs }: CapturePass, { text }: CaptureProposal, key: string) {
  // The search only narrows the choice; a task counts as known when its normalized text and
  // counterparty equal the key exactly.
  const found = await needs.tasks.searchForConversation(text, 'full')
  return found.some(
    (task) =>
      JSON.stringify([
        normalizeMatchText(task.text),
        normalizeMatchText(task.counterparty?.displayName ?? ''),
      ]) === key,
  )
}

function isOld(
  { sourceOccurredAt }: CaptureProposal,
  { evidenceTemplate, undated }: CaptureObservation,
  { needs }: CapturePass,
) {
  // Counted from when the promise was made, not from when it was read. Said on 1 May at 08:00, it
  // is old once 8 May 08:00 has passed. Without an evidence template only `undated` makes it old.
  const ageMs = needs.clock.now().getTime() - Date.parse(sourceOccurredAt)
  return undated === true || (evidenceTemplate !== undefined && ageMs > oldMs)
}

function sourceOf(
  { quote, sourceOccurredAt, sourceLabel, providerItemId }: CaptureProposal,
  observation: CaptureObservation,
): Omit<ObligationSource, 'fingerprint'> {
  const { evidenceTemplate: template, connectorId, runtimeProviderId, capability } = observation
  // The template comes first so that the fields below replace its own: each citation gets a new
  // id, and the time is the proposal's. The quote is taken as the source has it, or as the
  // proposal has it if it isn't found, and cut to 2000 characters.
  return {
    ...(template ?? {
      kind: sourceKindOfCapability(capability),
      connectorId,
      providerItemId,
      providerId: runtimeProviderId ?? null,
      documentId: null,
      documentRevision: null,
    }),
    sourceId: randomUUID(),
    occurredAt: sourceOccurredAt,
    label: sourceLabel,
    quote: (quotedWords(quote, observation) ?? quote).slice(0, 2000).trim(),
  }
}

function candidateOf(
  proposal: CaptureProposal,
  sources: ObligationSource[],
  reviewReasons: string[],
  createdAt: string,
): ObligationCandidate {
  // Confidence follows from the same reasons as `autoAccept`, so a candidate marked `high` is one
  // that may be accepted without review.
  const { text, scope, direction, committedAt, due, project } = proposal
  const counterparty = normalizeCounterparty(proposal.counterparty)
  return {
    schemaVersion: 1,
    candidateId: randomUUID(),
    createdAt,
    draft: {
      text,
      scope,
      direction,
      committedAt,
      due,
      scheduledFor: null,
      sources,
      // The model knows no documents: an id would be invented, or a stranger's.
      counterparty: counterparty && { ...counterparty, personDocumentId: null },
      project: project && { ...project, documentId: null },
    },
    confidence: reviewReasons.length > 0 ? 'review' : 'high',
    reviewReasons,
  }
}

function placementOf(
  result: CandidatePlacementResult,
  { candidate }: PlacementItem,
): CapturePlacement {
  // The first source is there because `makeItems` skips proposals without one. Its fingerprint
  // stands for the whole placement, even when several sources are cited.
  const { fingerprint } = candidate.draft.sources[0]!
  switch (result.status) {
    case 'accepted': {
      const { obligationId, revision } = result.mutation.obligation
      return { kind: 'accepted', obligationId, revision, fingerprint }
    }
    case 'existing': {
      const { obligationId, revision } = result
      return { kind: 'existing', obligationId, revision, fingerprint }
    }
    case 'queued':
      return { kind: 'queued', candidateId: result.candidateId, fingerprint }
    case 'suppressed':
      return { kind: 'suppressed', fingerprint }
  }
}
