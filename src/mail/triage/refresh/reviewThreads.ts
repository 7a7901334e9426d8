import { hasTimeForStage } from '../../../runtime/stages/stageBudgets.ts'
import { isRetryDeferred, type SourceFailure } from '../../../shared/errors/sourceFailure.ts'
import type {
  EmailTriageFile,
  MailThread,
  TriageClassification,
} from '../../../shared/records/emailTriage.ts'
import type { ContextBlocks } from '../judging/contextBlocks.ts'
import { judgeThreads } from '../judging/judgeThreads.ts'
import { accountStateOf, emailRecoveryItem, reviewItemId } from '../state/recoveryItems.ts'
import type { ThreadHead } from '../state/ThreadHead.ts'
import type { AccountTurn } from './AccountTurn.ts'
import { findDueReviews } from './findDueReviews.ts'

const fullBatch = 15

/** A thread as it was sent to the AI. */
interface Sent {
  thread: MailThread
  context: ContextBlocks
  contextRevision: string
}

/** Has a batch of threads judged. Answers the failure after which the AI takes no questions at all. */
export async function reviewThreads(turn: AccountTurn): Promise<SourceFailure | undefined> {
  turn.hasMore ||= turn.threadsMayGrow
  const limit = turn.account.reviewBatchLimit ?? fullBatch
  const due = await findDue(turn, limit)
  if (due.length === 0) return undefined
  await noteSetupTargets(turn, due)
  // A batch that isn't full yet waits for the mail that is still to read: each one is a run of the AI.
  const isReading = [...turn.opened.values()].some((item) => turn.isWaiting(item))
  const hasTime = hasTimeForStage(turn.request.execution, 'classification')
  if (!hasTime || (isReading && due.length < limit)) {
    turn.hasMore = true
    return undefined
  }
  const total = Math.min(due.length, limit)
  const counts = { completed: 0, total }
  turn.report('generating', 'Preparing to review the discovered email', counts)
  const sent = await prepare(turn, due.slice(0, limit))
  const { reasoner } = turn.context
  let batchLimit = limit
  const { results, failures } = await judgeThreads(reasoner, {
    ...turn.request,
    threads: sent.map(({ thread }) => thread),
    batchLimit: limit,
    contexts: new Map(sent.map(({ thread, context }) => [thread.threadId, context])),
    onReviewing: (count) => {
      const threads = count === 1 ? '1 email thread' : `${count} email threads`
      turn.report('generating', `Reviewing ${threads}…`, counts)
    },
    onTimeout: (count) => {
      batchLimit = Math.min(batchLimit, Math.max(1, Math.floor((count + 1) / 2)))
    },
  })
  turn.report('persisting', 'Saving reviewed email', counts)
  const settled = await saveJudgments(turn, sent, { results, failures, batchLimit })
  turn.report('persisting', 'Email batch saved', { completed: results.size, total })
  const stop = [...failures.values()].find(stopsJudging)
  turn.hasMore ||= !stop && (due.length > total || settled < total)
  return stop && isRefusal(stop) ? stop : undefined
}

async function findDue(turn: AccountTurn, limit: number) {
  const { context, work, failedIds, isWhole, wasSearched, account, opened } = turn
  const { store, clock } = context
  const heads = isWhole
    ? await withoutGrowing(turn, await store.reviewable(work.identity))
    : [...(await store.headsOfReviews(work.targetIds)).values()]
  // Their texts come in one of the next turns.
  const unread = new Set(
    [...opened.values()].filter((item) => turn.isWaiting(item)).map(({ threadId }) => threadId),
  )
  return findDueReviews(
    context,
    heads.filter(({ threadId }) => !unread.has(threadId)),
    {
      now: clock.now(),
      failedIds,
      limit: limit + 1,
      troubledIds: new Set(account.recovery.map(({ id }) => id)),
      judgedSince: wasSearched ? account.lastCompletedAt : null,
    },
  )
}

/**
 * While a list of single mails goes on, most threads would soon have to be judged again. Gmail lists the
 * newest mails first: a thread whose first one is there has no others.
 */
async function withoutGrowing(
  { threadsMayGrow, work, context }: AccountTurn,
  heads: readonly ThreadHead[],
) {
  if (!threadsMayGrow) return heads
  const isGmail = work.account.provider === 'gmail'
  const whole = heads.filter(({ hasFirstMessage }) => isGmail && hasFirstMessage)
  // Until the user sees anything of the mailbox, it may be judged twice.
  return whole.length > 0 || (await context.store.hasListed(work.identity)) ? whole : heads
}

async function prepare({ context }: AccountTurn, heads: readonly ThreadHead[]): Promise<Sent[]> {
  const { store, memories } = context
  const threadIds = heads.map(({ threadId }) => threadId)
  const records = await store.project({ threadIds }, (state) => state.records)
  const prepared = await memories.prepare()
  const choices = heads.map(({ keywords }) => memories.select(keywords, prepared))
  const contexts = await memories.contextOf(choices)
  return threadIds.flatMap((threadId, index) => {
    const thread = records[threadId]?.thread
    const { revision: contextRevision } = choices[index]!
    return thread ? [{ thread, context: contexts[index]!, contextRevision }] : []
  })
}

interface Judged {
  results: ReadonlyMap<string, TriageClassification>
  failures: ReadonlyMap<string, SourceFailure>
  batchLimit: number
}

/** Answers how many of the threads need no further turn. */
async function saveJudgments(
  turn: AccountTurn,
  sent: readonly Sent[],
  { results, failures, batchLimit }: Judged,
) {
  const { identity } = turn.work
  const open = [...failures]
    .filter(([, failure]) => !isRefusal(failure))
    .map(([threadId, failure]) =>
      emailRecoveryItem(identity, 'classification', failure, { threadId }),
    )
    .filter((item) => !turn.isWaiting(item))
  const threadIds = sent.map(({ thread }) => thread.threadId)
  let judged = 0
  await turn.save({ threadIds }, (state, account) => {
    for (const { thread, contextRevision } of sent) {
      const { threadId, sourceRevision, incomingVersion } = thread
      const classification = results.get(threadId)
      const record = state.records[threadId]
      // Whatever has come meanwhile is judged together with the rest of the thread.
      if (!classification || record?.thread.sourceRevision !== sourceRevision) continue
      const { dismissedThrough } = record
      Object.assign(record, {
        classification,
        classifiedRevision: sourceRevision,
        contextRevision,
        classifiedAt: turn.startedAt,
        dismissedThrough: dismissedThrough === incomingVersion ? dismissedThrough : null,
      })
      judged++
    }
    const settled = new Set(threadIds.map((threadId) => reviewItemId(identity, threadId)))
    const others = account.recovery.filter(({ id }) => !settled.has(id))
    Object.assign(account, accountStateOf([...others, ...open]))
    if (batchLimit < (account.reviewBatchLimit ?? fullBatch)) account.reviewBatchLimit = batchLimit
    if (turn.request.setupJourneyId) {
      const review = setupReviewOf(state, turn.request.setupJourneyId)
      review.threadIds = [...new Set([...review.threadIds, ...results.keys()])]
    }
  })
  for (const item of open) turn.opened.set(item.id, item)
  turn.classified += judged
  return judged + open.length
}

async function noteSetupTargets(turn: AccountTurn, due: readonly ThreadHead[]) {
  const { setupJourneyId } = turn.request
  if (!setupJourneyId) return
  await turn.save({ threadIds: [] }, (state) => {
    const review = setupReviewOf(state, setupJourneyId)
    const threadIds = due.map(({ threadId }) => threadId)
    review.targetThreadIds = [...new Set([...review.targetThreadIds, ...threadIds])]
  })
}

function setupReviewOf(state: EmailTriageFile, journeyId: string) {
  const known = state.setupReview
  if (known?.journeyId === journeyId) return known
  const review = { journeyId, threadIds: [], targetThreadIds: [] }
  state.setupReview = review
  return review as NonNullable<EmailTriageFile['setupReview']>
}

/** Whether there is no use in asking the AI more in this check. */
export function stopsJudging(failure: SourceFailure) {
  return failure.code === 'timeout' || isRefusal(failure)
}

/** It says nothing about the mail: whatever is asked would be refused. */
function isRefusal(failure: SourceFailure) {
  const { code } = failure
  const isRefused = code === 'authentication' || code === 'permission' || code === 'rate-limit'
  return isRefused || isRetryDeferred(failure)
}
