/*
 * Runs one turn in a mailbox and sorts its targets into completed, failed and remaining.
 * `refreshAccount` collects mail and then judges threads, each through `attempt`, which records a
 * failure on the turn instead of letting it end the other step. `close` reads back what the steps
 * left on the shared `AccountTurn`, stores the mailbox's state and builds the result. So `begin`
 * has to come first and `close` last.
 */
import { timeLeft } from '../../../runtime/stages/stageBudgets.ts'
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import { isRetryTime } from '../../../shared/errors/isRetryTime.ts'
import type { MailSourceFailure, SourceFailure } from '../../../shared/errors/sourceFailure.ts'
import { classifySourceFailure } from '../../../shared/node/errors/classifySourceFailure.ts'
import { RoutineProviderRequired } from '../../../shared/node/runProviderFree.ts'
import type { RoutineProblem } from '../../../shared/records/routineProgress.ts'
import type { SourceObservation } from '../../../shared/records/sources.ts'
import { accountStateOf } from '../state/recoveryItems.ts'
import { isReviewed } from '../state/ThreadHead.ts'
import type { AccountTurn } from './AccountTurn.ts'
import { assertCurrent } from './assertCurrent.ts'
import { collectMail } from './collectMail.ts'
import { reviewThreads, stopsJudging } from './reviewThreads.ts'

interface AccountResult {
  remainingTargetIds: string[]
  completedTargetIds: string[]
  /**
   * Keyed by the id of the recovery item, not of the account; the account stands in each value.
   */
  failures: Map<string, MailSourceFailure>
  deferral: RoutineProblem | null
  classified: number
  observation: SourceObservation | null
}

/** One turn in one mailbox: a look for new mail or at what was left unread, then a batch of judgments. */
export async function refreshAccount(
  turn: AccountTurn,
  freshStart: string | null,
): Promise<AccountResult> {
  await turn.begin()
  const { account, context, failedIds } = turn
  const now = context.clock.now()
  // A single item whose retry time still holds skips both steps. It is put into `opened` because
  // `close` reports only unfinished work that it finds there.
  const waits = account.recovery.find(
    ({ failure }) => failure.retryNotBefore && isRetryTime(Date.parse(failure.retryNotBefore), now),
  )
  // Whoever asked to be left alone means all work in the mailbox.
  if (waits) turn.opened.set(waits.id, waits)
  else {
    await attempt(turn, 'scan', () => collectMail(turn, freshStart))
    // Looks for a refusal from earlier in the same check, so that judging isn't tried again in it.
    // Reads and failures of the scan stage don't count, as they say nothing about judging.
    const isRefused = account.recovery.some(
      ({ id, kind, failure }) =>
        kind !== 'read' && failedIds.has(id) && failure.stage !== 'scan' && stopsJudging(failure),
    )
    if (!isRefused) await attempt(turn, 'classification', () => reviewThreads(turn))
  }
  return close(turn)
}

/** A step that fails leaves the others their turn. */
async function attempt(
  turn: AccountTurn,
  stage: 'scan' | 'classification',
  step: () => Promise<SourceFailure | undefined>,
) {
  let failure: SourceFailure | undefined
  try {
    failure = await step()
    if (!failure) return
  } catch (error) {
    // Passed on unrecorded, since it isn't a failure of this mailbox. The check after it does the
    // same for a turn that was aborted or taken over.
    if (error instanceof RoutineProviderRequired) throw error
    await assertCurrent(turn.request)
    // Timers don't count a sleep of the computer, or they would have stopped the turn by now.
    if (timeLeft(turn.request.execution) <= 0) {
      // Running out of time isn't booked as a failure; the work is left for the next turn.
      turn.hasMore = true
      return
    }
    failure = classifySourceFailure(error, stage)
    diagnostics.capture('email.triage-issue', error, issueFields(turn, failure))
  }
  await turn.fail(failure)
}

async function close(turn: AccountTurn): Promise<AccountResult> {
  const { context, work, selected, isWhole, opened, deferral, startedAt } = turn
  const { account: mailbox, identity, targetIds } = work
  const { accountId, provider } = mailbox
  const { store } = context
  const recovery = await openWork(turn)
  const open = new Set(recovery.map(({ id }) => id))
  const settled = selected.filter(({ id }) => !open.has(id))
  const [waiting, reviews] = await Promise.all([
    store.countWaiting(identity),
    store.headsOfReviews([...targetIds, ...settled.map(({ id }) => id)]),
  ])
  const left = [...opened.values()].filter(({ id }) => open.has(id))
  // What is left open is either failed or merely waiting. With three left and one of them waiting,
  // two are failed, and the difference sets `hasMore` below.
  const failed = left.filter((item) => !turn.isWaiting(item))
  await turn.note((state, account) => {
    Object.assign(account, accountStateOf(recovery))
    if (waiting > 0) account.state = 'partial'
    // Comes last so that a failed search outweighs 'partial'.
    if (failed.some(({ kind }) => kind === 'scan')) account.state = 'unavailable'
    for (const { id, kind, threadId } of settled) {
      // A judged thread says so itself.
      if (reviews.has(id)) continue
      // The recovery item is gone after this, so this entry is what still leads from its id to the
      // mailbox when a later turn asks for it.
      state.completedRecovery[id] = {
        accountIdentity: identity,
        completedAt: startedAt,
        threadId,
        sourceRevision: null,
        disposition: kind === 'scan' && turn.wasSearched ? 'coverage' : 'retained-gap',
      }
    }
  })
  for (const { failure } of failed) {
    diagnostics.emit('email.triage-issue', issueFields(turn, failure))
  }
  const hasMore = turn.hasMore || left.length > failed.length
  const isAsked = (id: string) => id !== accountId && !open.has(id)
  // While there is more to do, a target that isn't open but has no review either stays among the
  // remaining ones.
  const completed = new Set([
    ...settled.map(({ id }) => id),
    ...targetIds.filter((id) => isAsked(id) && (reviews.has(id) || !hasMore)),
  ])
  // The account's own id needs more than an end of work: its listing must be proven for this check
  // too.
  if (isWhole && !hasMore && failed.length === 0 && isProven(turn)) completed.add(accountId)
  const remaining = targetIds.filter(
    (id) => !completed.has(id) && !failed.some((item) => item.id === id),
  )
  return {
    remainingTargetIds: hasMore ? (isWhole ? [accountId] : remaining) : [],
    completedTargetIds: [...completed],
    failures: new Map(failed.map(({ id, failure }) => [id, { ...failure, accountId, provider }])),
    deferral,
    classified: turn.classified,
    observation: turn.observation,
  }
}

/** Without reviews that have come to their end elsewhere: the thread was merged, or is gone. */
async function openWork({ account, context }: AccountTurn) {
  const reviews = account.recovery.filter(({ kind }) => kind === 'classification')
  const heads = await context.store.headsOfReviews(reviews.map(({ id }) => id))
  return account.recovery.filter(({ id, kind }) => {
    const head = heads.get(id)
    return kind !== 'classification' || (head && !isReviewed(head))
  })
}

/** Whether everything was listed, and nothing has failed in the whole check. */
function isProven({ account, range, request, failedIds, deferral, work }: AccountTurn) {
  const { historyRange, execution } = request
  // An old completion time isn't enough: a cursor or `scanSince` still set means that a newer
  // search is unfinished.
  const isListed = historyRange
    ? range?.completedAt
    : account.lastCompletedAt && account.cursor === null && account.scanSince === null
  // Without supervision and without a stored collection both sides are undefined, and the test
  // holds.
  const isOfCheck = account.collection?.operation === execution.sourceOperation
  const hasFailed =
    failedIds.has(work.account.accountId) || account.recovery.some(({ id }) => failedIds.has(id))
  return Boolean(isListed) && isOfCheck && !hasFailed && deferral === null
}

function issueFields({ work }: AccountTurn, { stage, code, issue }: SourceFailure) {
  const provider = work.account.provider === 'gmail' ? ('google' as const) : ('microsoft' as const)
  return {
    stage,
    provider,
    failureCode: code,
    ...(issue && { failureIssue: issue }),
    outcome: 'partial' as const,
    resource: 'mail' as const,
  }
}
