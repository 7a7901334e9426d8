/*
 * Works out which mailboxes a turn works in, and settles the targets that none of them covers.
 * `admitAccounts` matches the targets against the accounts listed now, keeps the mailboxes that
 * `accountsOfCheck` has fixed for the check, and puts them in the order of the targets. Targets
 * left over are looked up as completed work or get a described failure. `TargetOwners` is built
 * from stored state before the matching, so that both functions trace an id to the same mailbox.
 */
import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { MailSourceFailure } from '../../../shared/errors/sourceFailure.ts'
import { emailTriageProblem } from '../../../shared/mail/emailTriageProblem.ts'
import { mailAccountIdentity } from '../../../shared/node/mail/mailThreadIdentity.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import {
  type AcquisitionScope,
  acquisitionScopeSchema,
} from '../../../shared/node/supervision/acquisitionScope.ts'
import type { MailAccount } from '../../../shared/records/emailTriage.ts'
import { sourceUnavailableProblem } from '../../../shared/routines/sourceUnavailableProblem.ts'
import type { MailSourceAccess } from '../../MailSource.ts'
import type { TriageOverview } from '../state/EmailTriageStore.ts'
import { findCompletedWork } from '../state/findCompletedWork.ts'
import type { TriageContext } from '../TriageContext.ts'
import { assertCurrent } from './assertCurrent.ts'
import type { AccountWork, RefreshRequest, TargetFailure } from './RefreshRequest.ts'

interface Admitted extends MailSourceAccess {
  works: AccountWork[]
  /** Of the targets that are about none of these accounts. */
  completed: string[]
  failed: Map<string, TargetFailure>
}

/** Which mailboxes a turn may read, and what for: those that the check began with, if they are still there. */
export async function admitAccounts(
  context: TriageContext,
  request: RefreshRequest,
): Promise<Admitted> {
  const { store, source } = context
  const { targetIds, runProfile } = request
  const { accounts: listed, state } = await source.access(runProfile)
  const owners = new TargetOwners(await store.overview(), await store.headsOfReviews(targetIds))
  const found = listed.map((account) => {
    const identity = mailAccountIdentity(account)
    // A target is either the account's own id or the id of a piece of work, which names no account
    // and is matched through its stored owner.
    const own = targetIds.filter(
      (id) => id === account.accountId || owners.ownerOf(id) === identity,
    )
    // With targets, only an account named by its own id is whole; one reached through a piece of
    // work gets just that piece.
    const isWhole = targetIds.length === 0 || own.includes(account.accountId)
    return { account, identity, isWhole, targetIds: own }
  })
  const wanted = found.filter(({ isWhole, targetIds }) => isWhole || targetIds.length > 0)
  const scope = await accountsOfCheck(request, wanted, { state, owners })
  // The position comes from the fixed scope, not from the accounts still wanted, so a mailbox's
  // share of the thread limit doesn't shift between turns. If B of A, B and C is gone, A keeps
  // position 0 and C position 2, both with a count of 3. A mailbox outside the scope is dropped,
  // and its targets become uncovered below.
  const works = wanted.flatMap((work): AccountWork[] => {
    const position = scope.findIndex((each) => isSameAccount(each, work))
    return position < 0 ? [] : [{ ...work, position, count: scope.length }]
  })
  // The extra `targetIds.length` keeps the minimum finite for an account without targets. When
  // everything is due each place is 0, and the stable sort leaves the listed order.
  const place = ({ targetIds: own }: AccountWork) =>
    Math.min(...own.map((id) => targetIds.indexOf(id)), targetIds.length)
  works.sort((a, b) => place(a) - place(b))

  const covered = new Set(works.flatMap(({ targetIds }) => targetIds))
  const uncovered = targetIds.filter((id) => !covered.has(id))
  const completed = await findCompletedWork(store, uncovered)
  const failed = uncovered
    .filter((id) => !completed.has(id))
    .map((id) => [id, owners.describeMissing(id, { state, listed, request })] as const)
  return {
    accounts: listed,
    state,
    works,
    completed: [...completed.keys()],
    failed: new Map(failed),
  }
}

type Wanted = Omit<AccountWork, 'position' | 'count'>

/** Fixes the accounts of a check at its first turn, so that later ones and retries read the same. */
async function accountsOfCheck(
  request: RefreshRequest,
  wanted: readonly Wanted[],
  { state, owners }: { state: MailSourceAccess['state']; owners: TargetOwners },
): Promise<readonly ScopeAccount[]> {
  const { execution, targetIds, historyRange, maximumThreads = null, runProfile } = request
  const { sourceOperation, acquisitionScopes } = execution
  const present = wanted.map(({ account, identity }) => scopeAccount(account, identity))
  // Without supervision there is nothing to fix the accounts with, so position and count refer to
  // this turn alone.
  if (!sourceOperation || !acquisitionScopes) return present
  const { providerId, connectionId = '', accountScope = '' } = runProfile
  const profile = [providerId, connectionId, accountScope]
  // The targets are left out of the key because they shrink from turn to turn; range, limit and
  // profile stay, so later turns find the same scope.
  const scopeOf = ['mail-discovery-v1', historyRange, maximumThreads, profile]
  const key = sha256Hex(JSON.stringify(scopeOf))
  const missing = owners.missingAccounts(targetIds, wanted)
  const accounts = [...present, ...missing]
  const known = new Set(wanted.flatMap(({ targetIds }) => targetIds))
  const unresolvedTargets = targetIds.filter((id) => !known.has(id) && !owners.ownerOf(id))
  await assertCurrent(request)
  // An empty list is marked as pending only if everything was asked for and the source isn't
  // ready; from a ready source it is taken as the answer.
  let scope = await acquisitionScopes.capture(key, {
    resource: 'mail',
    accounts,
    ...(unresolvedTargets.length > 0 && { unresolvedTargets }),
    ...(targetIds.length === 0 &&
      accounts.length === 0 &&
      state !== 'ready' && { discoveryPending: true as const }),
  })
  if (scope.unresolvedTargets?.length || scope.discoveryPending) {
    scope = await acquisitionScopes.resolveMail(key, present, state === 'ready')
  }
  // A scope that doesn't parse, or isn't about mail, ends the turn. Falling back to the accounts
  // present now could read other mailboxes than the first turn did.
  const admitted = acquisitionScopeSchema.safeParse(scope).data
  if (admitted?.resource !== 'mail') {
    const message = 'Admitted email discovery could not be verified.'
    throw new ProductError('uncertain-outcome', message)
  }
  // Accounts resolved later go to the end, so the positions of the first ones hold.
  return [...admitted.accounts, ...(admitted.resolvedAccounts ?? [])]
}

/**
 * An account id alone isn't enough: the same id under another identity isn't the mailbox the check
 * began with.
 */
function isSameAccount(admitted: ScopeAccount, { account, identity }: Wanted) {
  return (
    admitted.accountId === account.accountId &&
    admitted.provider === account.provider &&
    admitted.identityKey === identity
  )
}

type ScopeAccount = Extract<AcquisitionScope, { resource: 'mail' }>['accounts'][number]

function scopeAccount(
  { accountId, provider }: Pick<MailAccount, 'accountId' | 'provider'>,
  identityKey: string,
): ScopeAccount {
  return { accountId, provider, identityKey }
}

interface Found {
  state: MailSourceAccess['state']
  listed: readonly MailAccount[]
  request: RefreshRequest
}

/** Knows to which mailbox each target belongs, also when it can't be read any more. */
class TargetOwners {
  #accounts: TriageOverview['accounts']
  #owners = new Map<string, string>()

  constructor(
    { accounts, completedRecovery }: TriageOverview,
    reviews: ReadonlyMap<string, { accountIdentity: string }>,
  ) {
    this.#accounts = accounts
    for (const [identity, { accountId, recovery }] of Object.entries(accounts)) {
      if (accountId) this.#owners.set(accountId, identity)
      for (const { id } of recovery) this.#owners.set(id, identity)
    }
    // Completed work only fills gaps, so an id that is open again keeps the owner from its
    // recovery item. The reviews after it overwrite whatever was set.
    for (const [id, { accountIdentity }] of Object.entries(completedRecovery)) {
      if (!this.#owners.has(id)) this.#owners.set(id, accountIdentity)
    }
    for (const [id, { accountIdentity }] of reviews) this.#owners.set(id, accountIdentity)
  }

  ownerOf(targetId: string) {
    return this.#owners.get(targetId)
  }

  /** Stored accounts that are asked for and not listed now. */
  missingAccounts(targetIds: readonly string[], wanted: readonly Wanted[]) {
    const present = new Set(wanted.map(({ identity }) => identity))
    const listedIds = new Set(wanted.map(({ account }) => account.accountId))
    const identities = new Set(targetIds.flatMap((id) => this.ownerOf(id) ?? []))
    return [...identities].flatMap((identity) => {
      const account = this.#accounts[identity]?.account
      // The second test matters when an account id is asked for and now has another identity: the
      // stored one would otherwise enter the scope beside the present one.
      const isMissing = account && !present.has(identity) && !listedIds.has(account.accountId)
      return isMissing ? [scopeAccount(account, identity)] : []
    })
  }

  describeMissing(targetId: string, { state, listed, request }: Found): TargetFailure {
    const { providerId } = request.runProfile
    const saved = this.#accounts[this.ownerOf(targetId) ?? '']
    const item = saved?.recovery.find(({ id }) => id === targetId)
    const account = saved?.account
    // The account is listed but didn't cover the target, for instance because its identity is
    // another one now. That is told as 'permission', a vanished account as 'unavailable'.
    const hasChanged = listed.some(({ accountId }) => accountId === account?.accountId)
    const code = hasChanged ? 'permission' : 'unavailable'
    // Only a vanished account passes on the failure stored with the item; otherwise a scan failure
    // is made up here. Account and provider come last, so they win over those in a stored failure.
    const failure: MailSourceFailure | undefined = account && {
      ...(hasChanged || !item ? { stage: 'scan', code, count: 1 } : item.failure),
      accountId: account.accountId,
      provider: account.provider,
    }
    if (failure && (item || hasChanged)) {
      return { failure, problem: emailTriageProblem([failure], state, providerId) }
    }
    // These two states explain the gap themselves, so the problem is built without the failure.
    if (state === 'read-disabled' || state === 'not-selected') {
      return { ...(failure && { failure }), problem: emailTriageProblem([], state, providerId) }
    }
    const problem = sourceUnavailableProblem('email-triage', account !== undefined)
    return failure ? { failure, problem: { ...problem, diagnostics: [failure] } } : { problem }
  }
}
