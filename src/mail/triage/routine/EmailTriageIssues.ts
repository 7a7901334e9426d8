/*
 * Works through routine issues in two ways, both against the triage store's overview.
 * completedTargets turns targets that are no longer open, and were done after they were last seen,
 * into settlements; currentIssues rewrites the problem of an issue from the failures of its items
 * that are still open. Both touch only issues of this workspace's email triage that name at least
 * one target. The store is asked for anew at each call, and without one the first settles nothing
 * while the second hands the issues back as they came.
 */
import type { IssueEvidence } from '../../../routines/store/IssueReader.ts'
import type { MailSourceFailure } from '../../../shared/errors/sourceFailure.ts'
import { emailTriageProblem } from '../../../shared/mail/emailTriageProblem.ts'
import type { IssueSettlement } from '../../../shared/node/routineStore/issueSettlement.ts'
import type { EmailRecoveryItem, MailAccount } from '../../../shared/records/emailTriage.ts'
import type { RoutineIssue } from '../../../shared/records/routineOverview.ts'
import type { RoutineProblem } from '../../../shared/records/routineProgress.ts'
import type { EmailTriageStore, TriageOverview } from '../state/EmailTriageStore.ts'
import { findCompletedWork } from '../state/findCompletedWork.ts'
import { retriesAutomatically } from '../state/recoveryItems.ts'
import { mergeMailFailures } from './mergeMailFailures.ts'

type Store = Pick<EmailTriageStore, 'overview' | 'headsOfReviews'>

/** Keeps the notices about mail as the triage stands: done work settles them, open work says why. */
export class EmailTriageIssues implements Required<NonNullable<IssueEvidence['recoveryEvidence']>> {
  #workspaceId: string
  #store: () => Store | undefined

  constructor(workspaceId: string, store: () => Store | undefined) {
    this.#workspaceId = workspaceId
    this.#store = store
  }

  async completedTargets(issues: RoutineIssue[]): Promise<IssueSettlement[]> {
    const own = issues.filter((issue) => this.#isOwn(issue))
    const store = this.#store()
    if (own.length === 0 || !store) return []
    const overview = await store.overview()
    const targetIds = [...new Set(own.flatMap((issue) => issue.targetIds))]
    const completed = await findCompletedWork(store, targetIds)
    const open = openItems(overview)
    return own.flatMap((issue) =>
      issue.targetIds.flatMap((targetId) => {
        // An item still in recovery stays unsettled, even if finished work is found under the same
        // id.
        if (open.has(targetId)) return []
        const completedAt =
          completed.get(targetId)?.completedAt ?? checkedSince(issue, targetId, overview)
        // The target's own last sighting counts before the issue's. Completion must be strictly
        // later: seen at 09:00 and done at 09:00 settles nothing, done at 09:01 does.
        const seenAt = issue.targetLastSeenAt?.[targetId] ?? issue.lastSeenAt
        if (!completedAt || Date.parse(completedAt) <= Date.parse(seenAt)) return []
        const { workspaceId, id: issueId } = issue
        return [{ workspaceId, issueId, targetId, completedAt }]
      }),
    )
  }

  async currentIssues(issues: RoutineIssue[]): Promise<RoutineIssue[]> {
    const store = this.#store()
    if (!store || !issues.some((issue) => this.#isOwn(issue))) return issues
    const open = openItems(await store.overview())
    return issues.map((issue) => (this.#isOwn(issue) ? describe(issue, open) : issue))
  }

  #isOwn({ workspaceId, routineId, stepId, targetIds }: RoutineIssue) {
    const isOfRoutine = routineId === 'email-triage' && stepId === 'email-triage'
    return workspaceId === this.#workspaceId && isOfRoutine && targetIds.length > 0
  }
}

interface OpenItem {
  item: EmailRecoveryItem
  account: MailAccount
}

/**
 * Recovery items of all mailboxes by their id. A state without an account is left out, because
 * describe takes accountId and provider from it.
 */
function openItems({ accounts }: TriageOverview) {
  return new Map(
    Object.values(accounts).flatMap(({ account, recovery }) =>
      account ? recovery.map((item): [string, OpenItem] => [item.id, { item, account }]) : [],
    ),
  )
}

/** When the mailboxes that the notice names were last checked without anything being left. */
function checkedSince(issue: RoutineIssue, targetId: string, { accounts }: TriageOverview) {
  const problem = issue.targetRecovery?.[targetId]?.problem ?? issue.problem
  const ids = new Set(problem?.diagnostics?.map(({ accountId }) => accountId))
  // A problem that names no mailbox gives nothing to check against, so it yields no time.
  if (ids.size === 0) return undefined
  const checked = [...ids].map((id) => {
    const own = Object.values(accounts).filter(({ accountId }) => accountId === id)
    const [account] = own
    // Exactly one state may carry the id, and it must be ready with no cursor left. Otherwise null
    // stands for this mailbox and spoils the answer for all of them.
    const isWhole = own.length === 1 && account!.state === 'ready' && account!.cursor === null
    return isWhole ? account!.lastCompletedAt : null
  })
  // The earliest time wins, since each named mailbox must have been checked after the notice. With
  // 08:00 and 09:30 the answer is 08:00, so a target seen at 08:30 stays open.
  return checked.includes(null) ? undefined : (checked.sort()[0] ?? undefined)
}

/**
 * Only problems with these codes are reworded; describe returns an issue with another code
 * untouched.
 */
const renewable = new Set<RoutineProblem['code']>([
  'incomplete-coverage',
  'timeout',
  'run-limit',
  'unknown',
  'invalid-output',
  'source-unavailable',
  'ai-unavailable',
])

/** The notice in the words of what is open now. */
function describe(issue: RoutineIssue, open: ReadonlyMap<string, OpenItem>): RoutineIssue {
  if (!issue.problem || !renewable.has(issue.problem.code)) return issue
  const failures: MailSourceFailure[] = []
  const automaticRetryTargetIds: string[] = []
  const targetRecovery = { ...issue.targetRecovery }
  for (const targetId of issue.targetIds) {
    const found = open.get(targetId)
    if (!found) continue
    const { accountId, provider } = found.account
    const failure = { ...found.item.failure, accountId, provider }
    failures.push(failure)
    const known = targetRecovery[targetId]
    // Only an existing recovery entry gets the new problem. A target without one gets none, and
    // the copy made above keeps the caller's issue unchanged.
    if (known) targetRecovery[targetId] = { ...known, problem: problemOf([failure]) }
    // An entry that says automaticRetry false overrules an item that could be retried; a missing
    // entry doesn't.
    if (retriesAutomatically(found.item) && known?.automaticRetry !== false) {
      automaticRetryTargetIds.push(targetId)
    }
  }
  if (failures.length === 0) return issue
  const problem = {
    ...problemOf(mergeMailFailures(failures)),
    automaticRetry: automaticRetryTargetIds.length > 0,
    automaticRetryTargetIds,
  }
  return {
    ...issue,
    problem,
    summary: problem.summary,
    ...(issue.targetRecovery && { targetRecovery }),
  }
}

/** Which AI has failed, the notice doesn't know. */
function problemOf(failures: MailSourceFailure[]) {
  return emailTriageProblem(failures, 'ready', 'AI')
}
