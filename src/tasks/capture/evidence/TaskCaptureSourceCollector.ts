/*
 * Runs one turn of collecting and sums it up as a result that tells what was read, what failed and
 * what is still to do. Discovery first settles the dates and the admitted accounts, mail before
 * calendar; then each wanted account either reuses its saved progress, reports why it can't be
 * read, or is read further. All of them write to one Collection, whose evidence, failures, gaps,
 * steps and pending flag the result is made from. Identity is checked before saved evidence is
 * used and again before reading.
 */
import { hasTimeForStage } from '../../../runtime/stages/stageBudgets.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { SourceFailure } from '../../../shared/errors/sourceFailure.ts'
import { classifySourceFailure } from '../../../shared/node/errors/classifySourceFailure.ts'
import {
  type SourceAccess,
  sourceAccessCovers,
  sourceAccessScopeKey,
} from '../../../shared/records/sources.ts'
import { jsonDigest } from '../staging/jsonDigest.ts'
import type {
  CalendarCaptureProgress,
  MailCaptureProgress,
  SourceInventory,
} from '../staging/sourceInventory.ts'
import type { CollectedSources } from './CollectedSources.ts'
import { Collection, type CollectionRequest, type CollectorNeeds } from './Collection.ts'
import { type Discovery, deferralOf, discoverSources } from './discoverSources.ts'
import { calendarEventEvidence, readCalendarEvents } from './readCalendarEvents.ts'
import { bodyGapOf, mailThreadEvidence, mayGoOnAfter, readMailbox } from './readMailbox.ts'
import { type CaptureReadFailure, uncertain } from './SavedProgress.ts'

type Admitted = Discovery['admitted'][number]

/**
 * Gathers the mail and the events of a range for task capture, account by account. It may be stopped at
 * any moment: the next turn goes on from what is saved. What can't be read costs only its own evidence.
 */
export class TaskCaptureSourceCollector {
  #needs: CollectorNeeds

  constructor(needs: CollectorNeeds) {
    this.#needs = needs
  }

  async collect(request: CollectionRequest): Promise<CollectedSources> {
    // Without checkpoints that may be written, a stopped turn could not be resumed, so a
    // local-only execution is refused at once.
    if (request.execution.localOnly) {
      const message = 'Source collection requires admitted read checkpoints.'
      throw new ProductError('cancelled', message)
    }
    const collection = new Collection(this.#needs, request)
    const mail = await discoverSources(collection, 'mail')
    // Discovery replaces the range of the collection, so the one of the mail is kept here to
    // compare with what the calendars bring.
    const { range } = collection
    const calendar = await discoverSources(collection, 'calendar')
    if (range.from !== collection.range.from || range.through !== collection.range.through)
      throw uncertain('Captured source inventories have different dates.')

    for (const discovery of [mail, calendar]) {
      for (const admitted of discovery.admitted) {
        if (isWanted(request, admitted.sourceAccess))
          await collectAccount(collection, discovery, admitted)
      }
      // With admitted accounts, the failure is told by those that need a fresh reading; pushing it
      // here too would count it twice. Without any, this is the one place that tells of it.
      if (discovery.failure && discovery.admitted.length === 0)
        collection.failures.push(discovery.failure)
    }
    // The work may have lost its standing during the reads, so that is checked before a result is
    // handed out.
    await collection.assertCurrent()
    return resultOf(collection, [mail, calendar])
  }
}

function isWanted({ targets }: CollectionRequest, access: SourceAccess) {
  const key = sourceAccessScopeKey(access)
  return !targets || targets.some((target) => sourceAccessScopeKey(target) === key)
}

/**
 * The order of the checks matters: identity, then finished progress, then earlier failures, then
 * deferral, then a listing that still has the account, then time. Each early return leaves the
 * saved progress as it is, for a later turn.
 */
async function collectAccount(collection: Collection, discovery: Discovery, admitted: Admitted) {
  const { saved, range, request, failures } = collection
  const { resource } = discovery
  const { accountId, sourceAccess: access } = admitted
  const progress = await saved.inventory(access, range, resource)
  const fail = (failure: SourceFailure, observedAt = collection.now) =>
    failures.push({ access, resource, failure, observedAt })
  const findBarrier = async (): Promise<SourceFailure | undefined> => {
    const current = await collection.inspect(accountId, access.connectorId)
    // It stays the same account when only now it becomes known whose it is.
    if (current && sourceAccessCovers(access, current)) return undefined
    // After a new sign-in to the AI, that is unknown for a while.
    const isUnknown = current?.identityRevision === null
    return { stage: 'read', code: isUnknown ? 'unavailable' : 'permission', count: 1 }
  }
  const barrier = await findBarrier()
  // Nothing saved is taken in here, since it may belong to another owner than the present one.
  if (barrier) return fail(barrier)
  // A finished account is not read again, even if an older failure is still saved for it.
  if (progress?.complete && progress.observedAt) return takeIn(collection, progress)

  const earlier = await saved.readFailure(access, range)
  // The failure is told with the time at which it was first seen, and what was read before it
  // still counts.
  if (earlier && stands(earlier, request)) {
    if (progress) await takeIn(collection, progress)
    return fail(earlier.failure, earlier.observedAt)
  }
  const deferred = await request.execution.dependencies.beforeRead({ accountId, resource })
  if (deferred?.deferredFrom) {
    if (progress) await takeIn(collection, progress)
    return failures.push(deferralOf(deferred, { access, resource, stage: 'read' }))
  }
  const found = discovery.accounts.find(({ sourceAccess }) =>
    sourceAccessCovers(access, sourceAccess),
  )
  // An admitted account may be missing from the listing because the listing itself failed; then
  // that failure is the reason, and otherwise a lack of permission is assumed.
  if (!found) return fail(discovery.failure?.failure ?? withoutPermission)
  // The calls since the first check took time, in which the owner may have changed.
  const laterBarrier = await findBarrier()
  if (laterBarrier) return fail(laterBarrier)
  // All that is saved and told of it keeps the name under which it was admitted.
  const account = { ...found, sourceAccess: access }
  // Too little time is no failure: the account stays pending and the next turn begins with it.
  if (!hasTimeForStage(request.execution, 'read')) {
    collection.isPending = true
    return
  }

  let failure: SourceFailure | undefined
  let read: SourceInventory | undefined = progress
  try {
    const result =
      account.resource === 'mail'
        ? await readMailbox(
            collection,
            account,
            progress as MailCaptureProgress | undefined,
            earlier?.failure,
          )
        : await readCalendarEvents(
            collection,
            account,
            progress as CalendarCaptureProgress | undefined,
          )
    failure = result.failure
    read = result.progress
  } catch (error) {
    // A fatal error ends the whole turn instead of being put down to this account.
    if (collection.isFatal(error)) throw error
    failure = classifySourceFailure(error, 'read')
    // Each step was saved before the failure.
    read = await saved.inventory(access, range, resource)
  }
  // What was read before a failure is taken in first, so that the failure costs only the rest.
  if (read) await takeIn(collection, read)
  if (failure) {
    const { sourceOperation: operation } = request.execution
    const observedAt = collection.now
    await collection.assertCurrent()
    await saved.saveReadFailure({ access, ...range, operation, failure, observedAt })
    // The failure is saved in either case. One after which reading may go on isn't told, but
    // leaves the account pending below; the earlier failure has a say in which kind it is.
    if (!mayGoOnAfter(failure, earlier?.failure)) return fail(failure, observedAt)
  }
  if (!read?.complete) collection.isPending = true
}

const withoutPermission: SourceFailure = { stage: 'read', code: 'permission', count: 1 }

/** Only a retry tries again what has failed. */
function stands(
  { access, failure, operation }: CaptureReadFailure,
  { execution, targets = [] }: CollectionRequest,
) {
  // A failure saved by the same operation stands, even when the account is a target. It gives way
  // when a different operation names the account among its targets, or when its kind allows going
  // on anyway.
  if (mayGoOnAfter(failure)) return false
  const isRetry =
    operation !== execution.sourceOperation &&
    targets.some((target) => sourceAccessScopeKey(target) === sourceAccessScopeKey(access))
  return !isRetry
}

async function takeIn(collection: Collection, progress: SourceInventory) {
  const { access, observedAt, complete } = progress
  if ('threads' in progress) {
    const { threads, readMessageIds, pending, cursor } = progress
    // The steps end up in the digest of the result, which therefore changes when a turn gets
    // further and stays equal when it doesn't.
    collection.steps.push([threads.length, readMessageIds.length, pending, cursor])
    collection.gaps.push(...bodyGapOf(progress))
    collection.evidence.push(...(await mailThreadEvidence(progress, collection)))
  } else {
    const { events, nextDate, progress: scan } = progress
    collection.steps.push([
      events.length,
      nextDate,
      scan?.cursor,
      scan?.offset,
      scan?.pendingSlices,
    ])
    collection.evidence.push(...(await calendarEventEvidence(progress, collection)))
  }
  if (complete && observedAt) collection.completed.push({ access, observedAt })
}

function resultOf(collection: Collection, found: Discovery[]): CollectedSources {
  const { range, evidence, failures, completed, gaps, isPending: pending, request } = collection
  const isCompleted = ({ sourceAccess }: Admitted) =>
    completed.some(
      ({ access }) => sourceAccessScopeKey(access) === sourceAccessScopeKey(sourceAccess),
    )
  // A resource counts as discovered when its listing worked and is settled, no account of it
  // failed, and each admitted one is completed. With no accounts admitted, the last condition
  // holds by itself.
  const discoveries = found
    .filter(({ resource, failure, isSettled, admitted }) => {
      const hasFailed = failures.some((one) => one.resource === resource)
      return !failure && isSettled && !hasFailed && admitted.every(isCompleted)
    })
    .map(({ resource, observedAt }) => ({ resource, observedAt }))
  // A request with targets looks at a part of the accounts, so it can't vouch for the whole even
  // when all went well.
  const acquisitionComplete = !request.targets && !pending && failures.length === 0
  // Gaps in mail bodies don't make the acquisition unfinished, but they do keep the coverage from
  // being complete.
  const coverageComplete = acquisitionComplete && gaps.length === 0
  return {
    range,
    evidence,
    failures,
    completed,
    discoveries,
    pending,
    gaps,
    acquisitionComplete,
    coverageComplete,
    reached: jsonDigest(collection.steps),
  }
}
