import type { SourceFailure } from '../../../shared/errors/sourceFailure.ts'
import { isBatchIncomplete } from '../../../shared/mail/mailFailures.ts'
import {
  defaultEmailTriageAccountState,
  type EmailRecoveryItem,
  type EmailTriageAccountState,
  type EmailTriageFile,
  type MailHistoryRange,
} from '../../../shared/records/emailTriage.ts'
import type { RoutineProblem } from '../../../shared/records/routineProgress.ts'
import type { SourceObservation } from '../../../shared/records/sources.ts'
import { assertAccess } from '../assertAccess.ts'
import type { ThreadSelection } from '../state/EmailTriageStore.ts'
import { historyKey } from '../state/mailCollection.ts'
import { accountStateOf, emailRecoveryItem, retriesAutomatically } from '../state/recoveryItems.ts'
import type { TriageContext } from '../TriageContext.ts'
import { assertCurrent } from './assertCurrent.ts'
import type { AccountWork, RefreshProgress, RefreshRequest } from './RefreshRequest.ts'

interface Counts {
  completed: number
  total: number | null
  unit?: 'threads' | 'messages'
}

type Change = (state: EmailTriageFile, account: EmailTriageAccountState) => void

/** What the steps of a turn in one mailbox know together, and how they save what they have done. */
export class AccountTurn {
  readonly context: TriageContext
  readonly request: RefreshRequest
  readonly work: AccountWork
  /** All that this turn saves has this time. */
  readonly startedAt: string
  /** What has failed earlier in the same check. */
  readonly failedIds: ReadonlySet<string>
  /** As it was last saved. */
  account: EmailTriageAccountState = defaultEmailTriageAccountState()
  /** Of a window of past mail, when the check is about one. */
  range: MailHistoryRange | undefined
  /** The unfinished work that this turn takes up. */
  selected: readonly EmailRecoveryItem[] = []
  /** Everything that is due in the mailbox, not only single pieces of work. */
  isWhole = false
  /** The work that it has left open. */
  opened = new Map<string, EmailRecoveryItem>()
  /** Messages that have given no text before: most mailboxes give one at the second try, if any. */
  readOnceMessageIds: readonly string[] = []
  /** Why the mailbox was not even asked. */
  deferral: RoutineProblem | null = null
  observation: SourceObservation | null = null
  /** A list of single mails goes on: the threads may get others from it. */
  threadsMayGrow = false
  hasMore = false
  classified = 0
  #setupReview: EmailTriageFile['setupReview'] = null

  constructor(context: TriageContext, request: RefreshRequest, work: AccountWork) {
    this.context = context
    this.request = request
    this.work = work
    this.startedAt = context.clock.now().toISOString()
    this.failedIds = new Set(request.failedTargetIds)
  }

  async begin() {
    const { work, context, request } = this
    await assertCurrent(request)
    request.onAccount?.(work.position, work.count)
    const state = await context.store.overview()
    this.#take(state, state.accounts[work.identity])
    const isAsked = ({ id }: EmailRecoveryItem) => work.targetIds.includes(id)
    const asked = this.account.recovery.filter(isAsked)
    // A search brings threads of which nobody could know before.
    this.isWhole = work.isWhole || asked.some(({ kind }) => kind === 'scan')
    this.selected = this.account.recovery.filter(
      (item) =>
        !this.failedIds.has(item.id) &&
        (isAsked(item) || (this.isWhole && (item.kind === 'scan' || retriesAutomatically(item)))),
    )
  }

  /** Whether an earlier turn of the same check has searched the mailbox. */
  get wasSearched() {
    const { sourceOperation } = this.request.execution
    return sourceOperation !== undefined && this.account.collection?.operation === sourceOperation
  }

  /** Saves results: changes the selected threads and the state of the account. */
  async save(selection: ThreadSelection, change: Change) {
    const { context, request, work } = this
    await assertAccess(context, work.account, request.runProfile)
    await this.#update(selection, change)
  }

  /** Notes how it stands with the account, also with one that may not be read any more. */
  note(change: Change) {
    return this.#update({ threadIds: [] }, change)
  }

  /** Whether the work goes on in the next turn, and hasn't failed. */
  isWaiting({ kind, target, failure }: EmailRecoveryItem) {
    if (isBatchIncomplete(failure)) return true
    const isFirstTry = target?.messageIds.some((id) => !this.readOnceMessageIds.includes(id))
    return kind === 'read' && failure.issue === 'missing-item' && isFirstTry === true
  }

  /** Notes a failure that concerns the whole mailbox; the next check tries again. */
  async fail(failure: SourceFailure) {
    const item = emailRecoveryItem(this.work.identity, 'scan', failure)
    this.opened.set(item.id, item)
    await this.note((_state, account) => {
      const others = account.recovery.filter(({ id }) => id !== item.id)
      Object.assign(account, accountStateOf([...others, item]))
    })
  }

  report(phase: RefreshProgress['phase'], message: string, counts: Counts) {
    const { request, work } = this
    const { historyRange, onProgress, setupJourneyId } = request
    const review = this.#setupReview
    onProgress?.({
      phase,
      message,
      work: {
        unit: 'threads',
        ...counts,
        scopeRevision: historyKey(work.identity, historyRange ?? { from: '', through: '' }),
        scopeLabel: work.account.address.slice(0, 300),
        ...(review &&
          review.journeyId === setupJourneyId && {
            reviewedTotal: review.threadIds.length,
            reviewTargetTotal: review.targetThreadIds.length,
          }),
      },
    })
  }

  async #update(selection: ThreadSelection, change: Change) {
    const { context, request, work } = this
    const { account, identity } = work
    const { accountId } = account
    await context.store.update(
      selection,
      (state) => {
        const saved = {
          ...(state.accounts[identity] ?? defaultEmailTriageAccountState()),
          accountId,
          account,
          checkedAt: this.startedAt,
        }
        state.accounts[identity] = saved
        change(state, saved)
        const { historyRanges, setupReview } = state
        this.#take(structuredClone({ historyRanges, setupReview }), structuredClone(saved))
      },
      () => assertCurrent(request),
    )
    context.changed()
  }

  #take(
    { historyRanges, setupReview }: Pick<EmailTriageFile, 'historyRanges' | 'setupReview'>,
    account = defaultEmailTriageAccountState(),
  ) {
    const { historyRange } = this.request
    this.account = account
    this.range = historyRange
      ? historyRanges[historyKey(this.work.identity, historyRange)]
      : undefined
    this.#setupReview = setupReview
  }
}
