/*
 * Saves what the placing of tasks needs and lets a later turn take it up without the model. Saving
 * turns the pass, its batch and the reviewed proposals into one record under a key made from the
 * pass. Loading reads the same key and compares the record with the present request, authority,
 * preferences and local texts; a mismatch ends in RoutineProviderRequired, not in a partly used
 * record. Loading also changes the pass: it renews the authority and, once the checks hold, takes
 * over the saved range. The summary written on saving is what loading tests batch order and source
 * targets against.
 */
import { isSameJson } from '../../../shared/isSameJson.ts'
import { RoutineProviderRequired } from '../../../shared/node/runProviderFree.ts'
import { parseJson } from '../../../shared/parseJson.ts'
import {
  sourceAccessCovers,
  sourceAccessSchema,
  sourceResourceOf,
} from '../../../shared/records/sources.ts'
import { type CaptureReceipt, captureBatchHasMore } from '../../../shared/records/taskCapture.ts'
import type { ObligationPreferences } from '../../../shared/records/tasks.ts'
import type { EvidenceBatch } from '../analysis/EvidenceBatch.ts'
import { participantsKey } from '../analysis/todayParticipants.ts'
import { type CapturePass, reviewedReadyKey } from '../CapturePass.ts'
import {
  type CaptureObservation,
  type CaptureProposal,
  type CaptureReceiptSummary,
  type CaptureReviewedReady,
  captureReceiptSummarySchema,
  captureReviewedReadySchema,
} from '../captureRecords.ts'
import { inStage } from '../evidence/gatherEvidence.ts'
import { evidenceSource } from '../evidence/SetupEvidenceProgress.ts'
import { localEvidenceObservation, observationIdentity } from '../observations.ts'
import { jsonDigest } from '../staging/jsonDigest.ts'
import { savingStage } from '../staging/stageFailure.ts'
import { isOnlyRepeated, proposalStatements } from './proposalStatements.ts'

interface Reviewed {
  batch: EvidenceBatch
  preferences: ObligationPreferences
  proposals: CaptureProposal[]
  /**
   * Looked up by object identity, so it must hold the very objects that are in proposals, not
   * copies of them.
   */
  uncertain: ReadonlySet<CaptureProposal>
  /** Before the review. */
  proposed: number
}

/** All that is needed to place the tasks, saved first: a later turn can do it without the AI. */
export async function saveReviewedReady(pass: CapturePass, reviewed: Reviewed) {
  const ready = await readyRecord(pass, reviewed)
  const { stages, execution } = pass
  // Without a stage store or a commit guard the record is only returned. Loading refuses under the
  // same condition, so the two must change together.
  if (stages && execution.commitGuard) {
    // The pass is checked on both sides of the write: before it, so that a pass no longer current
    // does not write, and after it, because that may have changed while the text was being saved.
    await pass.assertCurrent()
    const text = await pass.serializer.stringify(ready)
    await savingStage(async () => stages.write(reviewedReadyKey(pass), text, 'task-capture'))
    await pass.assertCurrent()
  }
  return ready
}

async function readyRecord(
  pass: CapturePass,
  { batch, preferences, uncertain, proposed, ...reviewed }: Reviewed,
): Promise<CaptureReviewedReady> {
  const { request, configuration, needs } = pass
  const { observations, sources, keyOf } = batch
  // Prefers the source that the batch holds under the observation's key and falls back on the
  // observation itself.
  const wholeOf = (observation: CaptureObservation) =>
    sources.get(keyOf(observation)) ?? observation
  const evidence = { observations, wholeOf }
  const proposals: CaptureProposal[] = []
  // Kept in step with proposals: the same index means the same proposal. One skipped as repeated
  // enters neither list, and uncertain is saved as positions in the shortened list. If A is
  // skipped from A, B, C and B is uncertain, the saved value is [0].
  const statements: CaptureReviewedReady['statements'] = []
  for (const proposal of reviewed.proposals) {
    await pass.rest()
    if (isOnlyRepeated(proposal, evidence)) continue
    proposals.push(proposal)
    statements.push(proposalStatements(proposal, evidence))
  }
  // Observations that share a key collapse into one entry, so a local text is listed once for its
  // revision.
  const used = new Map(observations.map((one) => [keyOf(one), wholeOf(one)]))
  const local = [...used].flatMap(([revision, { connectorId, evidenceTemplate: evidence }]) =>
    connectorId === 'local-memory' && evidence
      ? [{ source: evidenceSource({ evidence }), revision }]
      : [],
  )
  // The schema checks the values at run time, while the satisfies clause makes a forgotten field a
  // compile error, even an optional one.
  return captureReviewedReadySchema.parse({
    kind: 'capture-reviewed-ready-1',
    ...pass.range,
    setup: request.setup,
    savedEvidenceOnly: pass.savedEvidenceOnly,
    profile: request.profile ?? null,
    preferences,
    authority: jsonDigest(pass.authority),
    dailyDate: pass.localDate,
    dailyContextKey: participantsKey(pass),
    localSources: local,
    sourceRevisions: pass.savedEvidenceOnly
      ? needs.setupProgress.sourceRevisions(
          [...sources.values()].flatMap(({ evidenceTemplate: evidence, output }) =>
            evidence ? [{ evidence, content: String(output) }] : [],
          ),
        )
      : [],
    proposals,
    statements,
    observations,
    proposed,
    uncertain: proposals.flatMap((proposal, index) => (uncertain.has(proposal) ? [index] : [])),
    summary: summaryOf(pass, batch),
    effectiveProfile: configuration?.effective ?? null,
    fallbackReason: configuration?.fallbackReason ?? null,
    recoveryKey: pass.stages ? batch.answerKey() : null,
    acquisitionKey: pass.acquisitionKey,
  } satisfies Record<keyof CaptureReviewedReady, unknown>)
}

/** What the receipt tells of the sources. */
function summaryOf(
  { collection, range, isHistorical, execution }: CapturePass,
  { position, observations }: EvidenceBatch,
): CaptureReceiptSummary {
  // A pass without a batch position counts as the last. With a collection, earlier batches leave
  // the completeness flags false and the discoveries and observations empty, so that only the last
  // one vouches for the whole range; failures and gaps are told in any batch.
  const isLast = !position || !captureBatchHasMore(position)
  const names = observations.map(({ connectorId, capability }) => {
    if (connectorId !== 'local-memory') return connectorId
    return capability.startsWith('transcript') ? 'transcripts' : 'meeting-notes'
  })
  return captureReceiptSummarySchema.parse({
    sources: [...new Set(names)],
    historical: isHistorical,
    observedReads: observations.length,
    ...(position && { batch: position }),
    ...((position || collection) && { sourceRange: range }),
    ...(collection
      ? {
          sourceCoverageComplete: isLast && collection.coverageComplete,
          sourceAcquisitionComplete: isLast && collection.acquisitionComplete === true,
          ...(collection.gaps?.length && { sourceGaps: collection.gaps }),
          sourceAnalysisComplete: isLast && !Array.isArray(execution.sourceTargets),
          sourceDiscoveries: isLast ? collection.discoveries : [],
          sourceFailures: receiptFailures(collection),
          sourceObservations: isLast ? collection.completed : [],
        }
      : { sourceObservations: observedSources(observations) }),
  })
}

export function receiptFailures({ failures }: NonNullable<CapturePass['collection']>) {
  // The deferred details stay out of the receipt; only their deferredFrom is lifted onto the
  // failure, and the field is absent when there is none.
  return failures.map(({ deferred, ...failure }) => ({
    ...failure,
    ...(deferred?.deferredFrom && { deferredFrom: deferred.deferredFrom }),
  }))
}

function observedSources(observations: readonly CaptureObservation[]) {
  // Keyed by access and time together: two observations of one account at the same time give one
  // entry, at two times they give two.
  const found = new Map<string, NonNullable<CaptureReceipt['sourceObservations']>[number]>()
  for (const { connectorId, occurredAt, ...observation } of observations) {
    const access = sourceAccessSchema.safeParse({
      providerId: observation.runtimeProviderId,
      connectorId,
      resource: sourceResourceOf(connectorId),
      accountId: observation.externalAccountId ?? null,
      identityRevision: observation.identityRevisionHash ?? null,
    }).data
    // An observation whose access does not fit the schema, or whose time cannot be parsed, is
    // passed over instead of failing the receipt.
    if (access && !Number.isNaN(Date.parse(occurredAt)))
      found.set(JSON.stringify([access, occurredAt]), { access, observedAt: occurredAt })
  }
  return [...found.values()]
}

/** What an earlier turn has left to place, as long as nothing on which it rests has changed. */
export async function loadReviewedReady(
  pass: CapturePass,
  before: CaptureReceipt | undefined,
): Promise<CaptureReviewedReady> {
  const { stages, execution, needs } = pass
  await pass.assertCurrent()
  if (!stages || !execution.commitGuard) throw new RoutineProviderRequired()
  const text = await stages.read(reviewedReadyKey(pass))
  await pass.assertCurrent()
  const ready = captureReviewedReadySchema.safeParse(parseJson(text ?? '')).data
  // What can be told from the record, the request and the earlier receipt is tested first, before
  // authority, preferences or local texts are fetched.
  if (!ready || !fits(pass, ready, before)) throw new RoutineProviderRequired()
  // Fetched anew and left on the pass for the steps that follow. The record keeps only a digest of
  // it, so the comparison is between digests.
  pass.authority = await needs.authorityKey(pass.request.profile)
  const isCurrent =
    ready.authority === jsonDigest(pass.authority) &&
    isSameJson(ready.preferences, await needs.tasks.preferences())
  // A function, so that the local texts are read only after authority and preferences have
  // matched.
  const hasSources = () => inStage(pass, 'read', (signal) => hasLocalSources(pass, ready, signal))
  if (!isCurrent || !(await hasSources())) throw new RoutineProviderRequired()
  await pass.assertCurrent()
  // Set last, so a refused record leaves the range of the pass as it was.
  pass.range = { from: ready.from, through: ready.through }
  return ready
}

function fits(
  { request, execution, isHistorical }: CapturePass,
  { summary, ...ready }: CaptureReviewedReady,
  before: CaptureReceipt | undefined,
) {
  const { continuationRange: asked } = request
  const { sourceTargets, sourceDiscoveryTargets = [] } = execution
  const observed = summary.sourceObservations ?? []
  const targets = Array.isArray(sourceTargets) ? sourceTargets : []
  const { batch } = summary
  // Batches of a plan are placed in order. After a receipt with index 2 of the same plan only
  // index 3 fits; without an earlier receipt, or after one of another plan, only index 0 does.
  const expected = batch && before?.batch?.plan === batch.plan ? before.batch.index + 1 : 0
  // The range is compared only if the request continues one. A target needs an observed source
  // that covers it, and a wanted discovery needs its resource in the summary; empty lists pass
  // both tests.
  return (
    ready.setup === request.setup &&
    summary.historical === isHistorical &&
    isSameJson(ready.profile, request.profile ?? null) &&
    (!asked || (asked.from === ready.from && asked.through === ready.through)) &&
    targets.every((target) => observed.some(({ access }) => sourceAccessCovers(target, access))) &&
    sourceDiscoveryTargets.every((wanted) =>
      summary.sourceDiscoveries?.some(({ resource }) => resource === wanted),
    ) &&
    (!batch || batch.index === expected)
  )
}

/** Whether the notes and transcripts still say what the tasks quote. */
async function hasLocalSources(
  { needs, serializer, runId }: CapturePass,
  { localSources, from, through }: CaptureReviewedReady,
  signal: AbortSignal,
) {
  // With no local text saved there is nothing to compare, and no source is opened.
  if (localSources.length === 0) return true
  const setup = needs.setupEvidence()
  const found = new Set<string>()
  for (const source of [...needs.localSources, ...(setup ? [setup] : [])]) {
    // A source that is not available adds nothing, so what was saved from it is not found below
    // and the record is refused.
    if (!(await source.available())) continue
    for (const item of await source.collect({ from, through, signal })) {
      const observation = localEvidenceObservation(item, runId)
      // Also as the set-up's texts are marked.
      for (const one of [observation, { ...observation, undated: true as const }]) {
        // The hash covers the observation's identity, so a change in anything that belongs to it
        // gives another revision. Both forms of an item are added, since the saved revision may
        // come from either.
        const revision = await serializer.hash(observationIdentity(one))
        found.add(`${evidenceSource(item)}:${revision}`)
      }
    }
  }
  // The source is part of the key, so an equal revision from another source does not count.
  // Additional items do not matter; a single saved one that is gone makes the result false.
  return localSources.every(({ source, revision }) => found.has(`${source}:${revision}`))
}
