/*
 * Scans one calendar account and keeps its progress in the store, so that a later turn can go on
 * from there. A stored checkpoint is taken up when its scope and age fit, the scan itself goes
 * through `scanWithRecovery`, and progress is saved on the way and at the end. A result with a
 * continuation is handed out only when its checkpoint is the one just saved and the next turn can
 * get further. Around this, the account is looked up again by its ids, and a newly known identity
 * leads to a second scan.
 */
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { claimRetryOrYield, hasTimeForStage } from '../../runtime/stages/stageBudgets.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isRetryDeferred } from '../../shared/errors/sourceFailure.ts'
import { classifySourceFailure } from '../../shared/node/errors/classifySourceFailure.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type {
  CalendarAccount,
  CalendarRange,
  CalendarScanProgress,
} from '../../shared/records/calendar.ts'
import type {
  CalendarScanRequest,
  CalendarScanResult,
  ScanBudget,
} from '../sources/CalendarSource.ts'
import { freshCalendarSlice } from '../state/nextCalendarSlices.ts'
import { assertCurrent } from './assertCurrent.ts'
import { isListed, type RefreshContext } from './RefreshContext.ts'
import { scanWithRecovery } from './scanWithRecovery.ts'

interface Options {
  signal: AbortSignal
  execution: ScanBudget
  /** Which account is being scanned now. */
  onAccount(account: CalendarAccount): void
}

/**
 * An hour: a checkpoint of exactly that age is already too old to go on from.
 */
const checkpointHoldsMs = 60 * 60_000
/** What was read within a shorter time is soon read again. */
const checkpointAfterMs = 10_000

/**
 * Scans an account. One that was unverified may get its address meanwhile, and with it another
 * identity, under which it is then scanned again.
 */
export async function scanAccount(
  context: RefreshContext,
  account: CalendarAccount,
  options: Options,
): Promise<CalendarScanResult> {
  const { signal, execution } = options
  const scanVerified = async (verified: CalendarAccount) => {
    // The scan under the new identity counts as a retry, so it must be claimed before anything is
    // read.
    await claimRetryOrYield(execution, signal)
    return scanWithCheckpoints(context, verified, options)
  }
  let result: CalendarScanResult
  try {
    result = await scanWithCheckpoints(context, account, options)
  } catch (error) {
    // A new identity can explain lost access, but not an abort or a failure that asks to wait;
    // those are thrown on without asking the source again.
    const mayBeVerified = !signal.aborted && isAccessFailure(error) && !isDeferred(error)
    const verified = mayBeVerified && (await findVerified(context, account))
    if (!verified) throw error
    return scanVerified(verified)
  }
  // Such a failure says to come back later, so a second scan under another identity must not start
  // now.
  if (result.failure && isRetryDeferred(result.failure)) return result
  const verified = await findVerified(context, account)
  return verified ? scanVerified(verified) : result
}

async function scanWithCheckpoints(
  context: RefreshContext,
  account: CalendarAccount,
  { signal, execution, onAccount }: Options,
) {
  const { store, clock, range, timezone, request } = context
  const { accountId, connectorId, identityKey } = account
  const { runProfile } = request
  onAccount(account)
  // A change of identity, range, time zone or run profile gives another hash, and what was saved
  // under the old one is then left aside.
  const scope = sha256Hex(JSON.stringify([identityKey, range, timezone, runProfile]))
  const stored = (await store.read()).accounts[identityKey]
  const resumed = stored?.scanCheckpoint
  const ageMs = clock.now().getTime() - Date.parse(resumed?.updatedAt ?? '')
  // A checkpoint dated in the future has a negative age and is refused too, as after the clock was
  // set back.
  const isUsable = resumed?.scope === scope && ageMs >= 0 && ageMs < checkpointHoldsMs
  const begin = isUsable ? resumed.progress : undefined
  // These variables are shared by `save`, `onCheckpoint` and the check at the end: `latest` is how
  // far the scan has come, `isSaved` whether the store has that too, and `savedAt` which save was
  // the last of this turn.
  let latest = begin
  let isSaved = true
  let savedAt: string | undefined
  let lastMs = clock.now().getTime()
  // Keeps the other fields of the account's state, and passes `assertCurrent` along to the store
  // for the update.
  const save = async (progress: CalendarScanProgress) => {
    const updatedAt = clock.now().toISOString()
    await store.updateAccount(
      identityKey,
      (state) => ({
        ...state,
        accountId,
        connectorId,
        scanCheckpoint: { scope, updatedAt, progress },
      }),
      () => assertCurrent({ ...request, signal }),
    )
    isSaved = true
    savedAt = updatedAt
    lastMs = Date.parse(updatedAt)
  }

  const scan: CalendarScanRequest = {
    account,
    range,
    timezone,
    runProfile,
    signal,
    execution,
    ...(stored?.unreadable && { unreadable: stored.unreadable }),
    async onCheckpoint(progress) {
      // Asked before the progress is taken over, so that nothing read from an account no longer
      // listed gets into a checkpoint.
      if (!(await isListed(context, account))) throw accessChanged()
      latest = progress
      isSaved = false
      // Each save writes the meetings of all accounts, and what is complete is stored right after.
      const isDue = clock.now().getTime() - lastMs >= checkpointAfterMs
      // With the last save at 0 s, progress at 4 s stays in memory, while progress at 12 s is
      // written and starts the count anew.
      if (isDue && !progress.complete) await save(progress)
    },
  }
  const result = await scanWithRecovery(scan, {
    source: context.source,
    // A function rather than a value, because a second attempt has to start from where the first
    // one got to.
    latest: () => latest,
    assertCurrent: () => assertCurrent({ ...request, signal }),
    isVerified: async () => (await findVerified(context, account)) !== undefined,
  })
  // Makes up for progress that came too soon after the last save. `latest` is set here, as
  // `isSaved` turns false only after it has been assigned.
  if (!isSaved && !result.complete) await save(latest!)
  if (result.continuation) {
    const saved = (await store.read()).accounts[identityKey]?.scanCheckpoint
    // The store must still hold the save of this very turn, and the continuation must carry the
    // same object that was last reported, not merely an equal one.
    const isKept =
      savedAt !== undefined &&
      saved?.scope === scope &&
      saved.updatedAt === savedAt &&
      latest === result.continuation.checkpoint
    if (!isKept || !goesOn(result, { begin, execution, range })) {
      const message = 'Calendar continuation has no matching saved checkpoint.'
      throw new RoutineStageError('invalid-output', message)
    }
  }
  return result
}

/**
 * Where this turn began and what it had to work with, as the measure of whether it got anywhere.
 */
interface Begun {
  begin: CalendarScanProgress | undefined
  execution: ScanBudget
  range: CalendarRange
}

/** Whether the next turn will come further than this one; otherwise it would go on for ever. */
function goesOn(
  { continuation, complete, failure, sourceIdentityKey }: CalendarScanResult,
  { begin, execution, range }: Begun,
) {
  if (!continuation || complete || failure) return false
  const { reason, checkpoint } = continuation
  if (checkpoint.complete || checkpoint.sourceIdentityKey !== sourceIdentityKey) return false
  // Running out of time is a valid reason only if there is indeed no time left for another read;
  // the position may then be unchanged.
  if (reason === 'time-budget') return !hasTimeForStage(execution, 'read')
  const position = positionOf(checkpoint)
  // A resumed scan must have left the position it began at. A new one must have left both possible
  // starts: no slices at all, as in a scan by pages, or one slice over the whole range.
  return begin
    ? position !== positionOf(begin)
    : ![[], [freshCalendarSlice(range)]].some(
        (pendingSlices) =>
          position === positionOf({ sourceIdentityKey, cursor: null, offset: 0, pendingSlices }),
      )
}

/**
 * Events are left out on purpose: a turn that finds more of them but stays at the same cursor,
 * offset and slices would be repeated.
 */
function positionOf({
  sourceIdentityKey,
  cursor,
  offset,
  pendingSlices = [],
}: Pick<CalendarScanProgress, 'sourceIdentityKey' | 'cursor' | 'offset' | 'pendingSlices'>) {
  return JSON.stringify([sourceIdentityKey, cursor, offset, pendingSlices])
}

/** The same account, whose address is known by now. */
async function findVerified({ source, request }: RefreshContext, account: CalendarAccount) {
  if (account.address) return undefined
  const same = (await source.accounts(request.runProfile)).filter(
    ({ accountId, connectorId }) =>
      accountId === account.accountId && connectorId === account.connectorId,
  )
  const [found, ...others] = same
  // The identity must differ, or the same scan would be run twice. Two accounts with the same ids
  // leave it open which one is meant, so neither is taken.
  const isVerified = found?.address?.trim() && found.identityKey !== account.identityKey
  return isVerified && others.length === 0 ? found : undefined
}

function isAccessFailure(error: unknown) {
  return (
    error instanceof ProductError &&
    (error.code === 'policy-blocked' || error.code === 'runtime-unavailable')
  )
}

function isDeferred(error: unknown) {
  return isRetryDeferred(classifySourceFailure(error, 'scan'))
}

function accessChanged() {
  return new ProductError('policy-blocked', 'Calendar account access changed.')
}
