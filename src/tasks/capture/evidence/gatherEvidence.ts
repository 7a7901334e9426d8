/*
 * Fills a capture pass with the observations it will look through and the range they cover, or
 * returns the reason why there are none. After the authority is known, a saved snapshot is tried.
 * On a miss the range is worked out, waiting set-up evidence or else local items are read, and
 * mail and calendars are added unless the pass keeps to saved evidence. All results are left on
 * the shared pass object, so the order counts: the key needs the authority, and the reads need the
 * range. Unfinished collecting leaves by a thrown continuation, and a finished gathering is saved
 * for later turns.
 */
import type { RoutineExecutionContext } from '../../../routines/handlers/RoutineHandler.ts'
import { runRoutineStage } from '../../../runtime/stages/runRoutineStage.ts'
import { AgentRunBudgets, remainingTime } from '../../../runtime/stages/stageBudgets.ts'
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { CaptureEvidence } from '../../../shared/records/captureEvidence.ts'
import { type SourceAccess, sourceAccessScopeKey } from '../../../shared/records/sources.ts'
import type { CaptureCheckpoint } from '../CaptureFiles.ts'
import type { CapturePass } from '../CapturePass.ts'
import {
  type CaptureEvidenceSnapshot,
  captureEvidenceSnapshotSchema,
  captureObservationsSchema,
} from '../captureRecords.ts'
import { collectedObservation, localEvidenceObservation } from '../observations.ts'
import { jsonDigest } from '../staging/jsonDigest.ts'
import { SourceRecordsUnverifiedError } from '../staging/SourceRecordSnapshotStore.ts'
import { StagedJsonRecords } from '../staging/StagedJsonRecords.ts'
import { TaskCaptureContinuation } from '../TaskCaptureContinuation.ts'
import { acquireByRuns } from './acquireByRuns.ts'
import { summaryOf } from './CollectedSources.ts'
import { cutEvidence } from './cutEvidence.ts'
import { uncertain } from './SavedProgress.ts'

const hourMs = 3_600_000
/** Mail comes late now and then, and a thread goes on. */
const overlapMs = 48 * hourMs
/** Less than from one morning to the next. */
const longestWaitMs = 20 * hourMs
/**
 * Pending set-up evidence is looked for this far back from the end of an ordinary pass, whatever
 * the last success was.
 */
const setupHistoryMs = 90 * 24 * hourMs

/** Why a pass ends before it has any evidence. */
export type NoEvidence = 'nothing-new' | 'no-sources' | 'no-capacity'

/** Fills the pass with what it has to look through: as saved by an earlier turn, or read now. */
export async function gatherEvidence(
  pass: CapturePass,
  checkpoint: CaptureCheckpoint,
): Promise<NoEvidence | undefined> {
  const { request, execution, needs } = pass
  // Must come before the key, which digests pass.authority: under another authority an older
  // snapshot is not found.
  pass.authority = await inStage(pass, 'discovery', () => needs.authorityKey(request.profile))
  // Without a key, as in a set-up pass or without acquisitionStages, no snapshot is read or
  // written.
  const key = request.setup || !execution.acquisitionStages ? null : snapshotKey(pass)
  const reused = key ? await readSnapshot(pass, key) : undefined
  if (reused) {
    // A hit skips everything below, so the range comes from the snapshot too and not from rangeOf.
    takeSnapshot(pass, reused)
    pass.acquisitionKey = key
    return undefined
  }
  pass.range = rangeOf(pass, checkpoint)

  const committed = request.setup
    ? await setupItems(pass, pass.range)
    : await pendingSetupEvidence(pass, checkpoint)
  // Only a set-up ends here. An ordinary pass without committed items goes on to the local
  // sources.
  if (request.setup && committed.length === 0) return 'nothing-new'
  // Whoever retries a source, or goes on with one, wants that source.
  const isCommittedOnly =
    committed.length > 0 && !request.continuationRange && execution.sourceTargets === 'all'
  // True keeps mail and calendars out. Two committed items with sourceTargets 'all' and no
  // continuation range make a pass of just those two; with a list of targets, the sources are read
  // as well.
  pass.savedEvidenceOnly = request.setup || isCommittedOnly
  // Committed items take the place of the local ones; the two are not mixed in one pass.
  const local = committed.length > 0 ? committed : await localItems(pass)
  pass.observations = local.map((item) => ({
    ...localEvidenceObservation(item, pass.runId),
    // The texts of the set-up carry the time at which they were read.
    ...(committed.length > 0 && isText(item) && { undated: true as const }),
  }))

  if (!pass.savedEvidenceOnly) {
    const missing = needs.collector
      ? await collectSources(pass, checkpoint)
      : await acquireByRuns(pass)
    // Returns before the snapshot is saved, so a pass that ends with a reason leaves none behind.
    if (missing) return missing
  }
  // The write comes before the removal: if it fails, the record under the earlier acquisitionKey
  // is still there.
  if (key) {
    await saveSnapshot(pass, key)
    // The snapshot holds what the runs have read.
    if (pass.acquisitionKey) await pass.acquisitionStages!.remove(pass.acquisitionKey)
    pass.acquisitionKey = key
  }
  return undefined
}

/**
 * A continuation range wins over a history range, and either is used unchanged. Otherwise the
 * range ends at the start of the pass and begins 48 hours before the last success: a success on
 * Thursday at 08:00 UTC gives Tuesday at 08:00.
 */
function rangeOf({ request, startedAt }: CapturePass, checkpoint: CaptureCheckpoint) {
  const { continuationRange, historyRange } = request
  if (continuationRange ?? historyRange) return (continuationRange ?? historyRange)!
  const { lastSucceededAt, unfinishedFrom } = checkpoint
  const since = Date.parse(lastSucceededAt ?? startedAt) - overlapMs
  // Until the first success, unfinishedFrom can move the start further back but not forward. If it
  // is missing, startedAt takes its place, which is later than since, so the 48 hours stand.
  const first = lastSucceededAt ? since : Math.min(since, Date.parse(unfinishedFrom ?? startedAt))
  return { from: new Date(first).toISOString(), through: startedAt }
}

/** One step of gathering, within its time. */
export function inStage<T>(
  { signal, execution }: CapturePass,
  stage: 'discovery' | 'read',
  work: (signal: AbortSignal) => Promise<T>,
) {
  // Worked out anew when each step starts, from the budget of the stage and the execution.
  const timeoutMs = remainingTime(AgentRunBudgets[stage].timeoutMs, execution)
  return runRoutineStage({ stage, signal, timeoutMs, failureLog: 'caller', work })
}

// Local evidence.

/**
 * What the set-up has gathered and no pass has taken in yet, for ordinary passes. New mail counts as
 * well, and might come each morning before the pass: the sources must have their turn, too.
 */
async function pendingSetupEvidence(pass: CapturePass, { waitingSince }: CaptureCheckpoint) {
  // Without waitingSince the wait is zero. After 19 hours the set-up evidence still goes first;
  // after 21 hours this returns nothing, and the caller turns to the local items and the sources.
  const waitedMs = Date.parse(pass.startedAt) - Date.parse(waitingSince ?? pass.startedAt)
  if (waitedMs > longestWaitMs) return []
  // A turn that goes on counts its window back from the end of the continuation range, not from
  // its own start.
  const through = pass.request.continuationRange?.through ?? pass.startedAt
  const from = new Date(Date.parse(through) - setupHistoryMs).toISOString()
  return setupItems(pass, { from, through })
}

/**
 * A missing or unavailable source counts as no evidence, not as a failure. The collected items
 * still go through setupProgress.pending, which has the last word on what is returned.
 */
async function setupItems(pass: CapturePass, range: CapturePass['range']) {
  const source = pass.needs.setupEvidence()
  if (!source) return []
  return inStage(pass, 'read', async (signal) => {
    if (!(await source.available())) return []
    return pass.needs.setupProgress.pending(await source.collect({ ...range, signal }))
  })
}

/**
 * The local sources are read one after the other within a single 'read' step, so they share its
 * time limit. If one throws, the items of those before it are lost as well.
 */
function localItems(pass: CapturePass) {
  const { needs, range } = pass
  return inStage(pass, 'read', async (signal) => {
    const items: CaptureEvidence[] = []
    for (const source of needs.localSources) {
      if (await source.available()) items.push(...(await source.collect({ ...range, signal })))
    }
    return items
  })
}

function isText({ evidence }: CaptureEvidence) {
  return evidence.kind !== 'email' && evidence.kind !== 'calendar'
}

// Mail and calendars.

async function collectSources(pass: CapturePass, checkpoint: CaptureCheckpoint) {
  const { needs, request, execution, signal } = pass
  const { profile } = request
  if (!profile || !execution.sourceOperation) {
    const message = 'Source collection requires its admitted runtime and operation.'
    throw new ProductError('cancelled', message)
  }
  // Only a list is passed on as targets; with 'all' the collector gets no targets field.
  const { sourceTargets } = execution
  const collected = await needs.collector!.collect({
    range: pass.range,
    profile,
    signal,
    execution: execution as RoutineExecutionContext,
    ...(Array.isArray(sourceTargets) && { targets: sourceTargets }),
  })
  // Stands between the long wait and the first change to the pass: if it throws, range and
  // observations are as they were.
  await pass.assertCurrent()
  pass.range = collected.range
  // Nothing of the evidence reaches the pass here; the continuation carries the range and how far
  // the collecting got.
  if (collected.pending)
    throw new TaskCaptureContinuation(collected.range, pass.configuration, collected.reached)
  const isNew = isNewTo(checkpoint, pass)
  const evidence = collected.evidence.filter(isNew)
  const found = evidence.map((item) => collectedObservation(item, pass.runId))
  // Local and collected observations are cut together. The range that comes back must replace the
  // collected one in both the pass and the summary, or they would name a stretch that the
  // observations no longer match.
  const cut = cutEvidence([...pass.observations, ...found], {
    range: collected.range,
    done: checkpoint.lastSucceededAt,
  })
  pass.observations = cut.observations
  pass.range = cut.range
  pass.collection = summaryOf({ ...collected, range: cut.range })
  return undefined
}

/** While one account can't be read, the range grows; the others have been through most of it. */
function isNewTo({ accounts }: CaptureCheckpoint, { isHistorical }: CapturePass) {
  // An item is kept from 48 hours before the mark of its account. With a mark on Thursday at noon,
  // an item of Tuesday 13:00 stays and one of Monday goes. Items without access or without a mark
  // stay, as does everything in a historical pass.
  return ({ access, evidence }: CaptureEvidence) => {
    const mark = access && !isHistorical ? accounts[accountKey(access)] : undefined
    return !mark || Date.parse(evidence.occurredAt) >= Date.parse(mark) - overlapMs
  }
}

/** By which the marks of an account are kept. */
export function accountKey(access: SourceAccess) {
  // Changing the tag or the parts of this digest would make the saved marks unfindable, and
  // isNewTo would then take old items for new.
  return jsonDigest(['capture-account-1', sourceAccessScopeKey(access)])
}

// What an earlier turn has gathered.

interface Snapshot {
  header: CaptureEvidenceSnapshot
  observations: CapturePass['observations']
}

/**
 * The range worked out from startedAt is not part of the key, since it differs from turn to turn.
 * Sorting makes the order of targets irrelevant: [a, b] and [b, a] give one key. A continuation
 * range is left out too and is compared in takeSnapshot instead.
 */
function snapshotKey({ needs, request, authority, execution }: CapturePass) {
  const { sourceTargets, sourceDiscoveryTargets = [] } = execution
  const targets = Array.isArray(sourceTargets) ? sourceTargets : []
  return jsonDigest([
    'capture-evidence-snapshot-1',
    needs.workspaceId,
    request.historyRange,
    request.profile ?? null,
    authority,
    targets.map((access) => sourceAccessScopeKey(access)).sort(),
    sourceDiscoveryTargets.toSorted(),
  ])
}

/**
 * Call this only where a key exists: gatherEvidence makes one only if there are acquisitionStages,
 * which the assertion relies on.
 */
function recordsOf(pass: CapturePass) {
  return new StagedJsonRecords(pass.snapshots(pass.acquisitionStages!), pass.serializer)
}

async function readSnapshot(pass: CapturePass, key: string): Promise<Snapshot | undefined> {
  let values: unknown[] | undefined
  try {
    values = await recordsOf(pass).read(key)
  } catch (failure) {
    if (!(failure instanceof SourceRecordsUnverifiedError)) throw failure
    // It would fail every later turn as well, and all of it can be read again.
    diagnostics.capture('routine.checkpoint', failure, { stage: 'read' })
    await pass.acquisitionStages!.remove(key)
  }
  // Also reached after the removal above, so an unverified snapshot leads to a fresh gathering.
  if (!values) return undefined
  // The header comes first and the observations follow, just as saveSnapshot writes them.
  const [first, ...others] = values
  const header = captureEvidenceSnapshotSchema.parse(first)
  const { sourceTargets, sourceDiscoveryTargets = [], sourceOperation = null } = pass.execution
  const isRetry = Array.isArray(sourceTargets) || sourceDiscoveryTargets.length > 0
  const isOfOther = header.operation !== sourceOperation
  // A retry under another operation wants the failed sources read again, so it passes over a
  // snapshot with failures. The operation that saved it can still go on with it, and so can a pass
  // without targets.
  if (header.collection?.failures.length && isRetry && isOfOther) return undefined
  return { header, observations: captureObservationsSchema.parse(others) }
}

function takeSnapshot(pass: CapturePass, { header, observations }: Snapshot) {
  const { from, through, savedEvidenceOnly, collection } = header
  const { continuationRange: asked } = pass.request
  // Asked for Monday to Friday, a snapshot cut to Monday to Wednesday will do, but one that starts
  // on Sunday throws.
  if (asked && (asked.from !== from || asked.through !== through) && !isPartOf(asked, header))
    throw uncertain('Saved capture evidence has a different source range.')
  pass.range = { from, through }
  pass.savedEvidenceOnly = savedEvidenceOnly
  pass.collection = collection
  // The saved observations bear the run id of the turn that gathered them; from here on they
  // belong to this run.
  pass.observations = observations.map((one) => ({ ...one, runId: pass.runId }))
}

/** The evidence was cut after the range was named. */
function isPartOf(asked: CapturePass['range'], { from, through }: CapturePass['range']) {
  return (
    Date.parse(asked.from) <= Date.parse(from) && Date.parse(through) <= Date.parse(asked.through)
  )
}

async function saveSnapshot(pass: CapturePass, key: string) {
  const header: CaptureEvidenceSnapshot = {
    kind: 'capture-evidence-snapshot-1',
    operation: pass.execution.sourceOperation ?? null,
    ...pass.range,
    savedEvidenceOnly: pass.savedEvidenceOnly,
    collection: pass.collection,
  }
  // Parsing the header before the write makes a bad one fail here and not in a later turn.
  await recordsOf(pass).write(key, [
    captureEvidenceSnapshotSchema.parse(header),
    ...pass.observations,
  ])
  // Runs before the caller removes the earlier record, which therefore stays if this throws.
  await pass.assertCurrent()
}
