import type {
  AccountRole,
  ExternalAccountPreferenceEntry,
  ExternalAccountPreferences,
} from '../../../shared/records/externalAccounts.ts'
import { accountSettingsId, isMailbox } from '../connectorIds.ts'
import { type RoutedAccount, scopeOf } from './groupAccountRoutes.ts'

interface Choice {
  included: boolean
  role: AccountRole
}

/**
 * The user's choices about accounts. They belong to the mailbox, so that they hold for every provider
 * that reaches it; as long as nobody knows whose account it is, they belong to the account itself.
 *
 * An entry with a `preferenceAccountId` is no choice: it says which mailbox was last seen behind an
 * account, and which one the user has confirmed.
 */
export class AccountChoices {
  #preferences: ExternalAccountPreferences
  #entries: Map<string, ExternalAccountPreferenceEntry>
  #primary: string | null

  constructor(preferences: ExternalAccountPreferences) {
    this.#preferences = preferences
    this.#primary = preferences.primaryExternalAccountId
    const entries = preferences.accounts.map((entry) => [entry.externalAccountId, entry] as const)
    this.#entries = new Map(entries)
  }

  /** Notes whose accounts are known by now, and moves what was chosen before that to the mailbox. */
  identify(accounts: readonly RoutedAccount[]) {
    for (const account of accounts) {
      const { externalAccountId, routes, isVerified } = account
      const wasKnown = this.#entries.get(externalAccountId)?.preferenceAccountId
      if (!isVerified || wasKnown) continue
      const key = this.keyOf(account)
      const earlier = [externalAccountId, ...routes.map(scopeOf)].filter((id) => this.#isChoice(id))
      const choices = [key, ...earlier].flatMap((id) => this.#choice(id) ?? [])
      if (earlier.length > 0) {
        this.#choose(key, {
          included: choices.every(({ included }) => included),
          role: choices.find(({ role }) => role !== 'unassigned')?.role ?? 'unassigned',
        })
        if (this.#primary && earlier.includes(this.#primary)) this.#primary = key
        for (const id of earlier) this.#entries.delete(id)
      } else if (choices.length === 0 && this.#wasExcluded(account)) {
        this.#choose(key, { included: false, role: 'unassigned' })
      }
      // Of an account that has split, the user knows only the mailbox that all of it once was.
      const whole = this.#entries.get(routes[0]!.externalAccountId)
      if (whole?.preferenceAccountId) {
        this.#entries.set(externalAccountId, { ...whole, externalAccountId })
      } else this.confirm(account)
    }
  }

  isIncluded(account: RoutedAccount) {
    const choice = this.#choiceFor(account)
    if (choice) return choice.included
    return this.#preferences.includeNewAccounts && !this.#wasExcluded(account)
  }

  roleOf(account: RoutedAccount) {
    return this.#choiceFor(account)?.role ?? 'unassigned'
  }

  /** The account is signed in to another mailbox than the one that the user knows of. */
  hasChanged({ externalAccountId, identityRevisionHash }: RoutedAccount) {
    const confirmed = this.#entries.get(externalAccountId)?.confirmedIdentityRevisionHash
    return Boolean(confirmed && identityRevisionHash && confirmed !== identityRevisionHash)
  }

  /** Under which the choices for an account lie: equal for all accounts of one mailbox. */
  keyOf({ externalAccountId, providerFamily, accountAddress }: RoutedAccount) {
    if (accountAddress) return accountSettingsId(providerFamily, accountAddress)
    return this.#entries.get(externalAccountId)?.preferenceAccountId ?? externalAccountId
  }

  /** How many mailboxes are included, and which of them is the first one. */
  inclusion(accounts: readonly RoutedAccount[]) {
    const included = accounts.filter((account) => this.isIncluded(account))
    const keys = [...new Set(included.map((account) => this.keyOf(account)))]
    const chosen = keys.find((key) => key === this.#primary)
    return { count: keys.length, primary: chosen ?? (keys.length === 1 ? keys[0] : undefined) }
  }

  change(account: RoutedAccount, { included, role }: Partial<Choice>) {
    const known = { included: this.isIncluded(account), role: this.roleOf(account) }
    const key = this.keyOf(account)
    if (this.#isChoice(account.externalAccountId)) this.#entries.delete(account.externalAccountId)
    this.#choose(key, { included: included ?? known.included, role: role ?? known.role })
    if (included === false && this.#primary === key) this.#primary = null
  }

  makePrimary(account: RoutedAccount) {
    this.#primary = this.keyOf(account)
  }

  /** The one that is left stays the first one, also when others are included again. */
  settlePrimary(accounts: readonly RoutedAccount[]) {
    this.#primary = this.inclusion(accounts).primary ?? this.#primary
  }

  /** The mailbox behind the account now is the right one. */
  confirm(account: RoutedAccount) {
    const { externalAccountId, identityRevisionHash } = account
    if (!identityRevisionHash) return
    this.#entries.set(externalAccountId, {
      externalAccountId,
      preferenceAccountId: this.keyOf(account),
      included: this.isIncluded(account),
      role: this.roleOf(account),
      confirmedIdentityRevisionHash: identityRevisionHash,
    })
  }

  /** All others stay out until the user includes them, also those that come later. */
  includeOnly(chosen: readonly RoutedAccount[], accounts: readonly RoutedAccount[]) {
    this.#preferences = { ...this.#preferences, includeNewAccounts: false }
    const keys = new Set(chosen.map((account) => this.keyOf(account)))
    for (const account of accounts) {
      const isChosen = keys.has(this.keyOf(account))
      if (isChosen || account.accountAddress) this.change(account, { included: isChosen })
    }
    for (const [id, entry] of this.#entries) {
      if (!this.#isChoice(id) || keys.has(id)) continue
      // Whoever is behind an unknown account may turn out to be one of the chosen.
      if (isMailbox(id)) this.#entries.set(id, { ...entry, included: false })
      else this.#entries.delete(id)
    }
  }

  toPreferences(): ExternalAccountPreferences {
    return {
      ...this.#preferences,
      primaryExternalAccountId: this.#primary,
      accounts: [...this.#entries.values()],
    }
  }

  #choiceFor(account: RoutedAccount) {
    return this.#choice(this.keyOf(account)) ?? this.#choice(account.externalAccountId)
  }

  #choice(id: string) {
    return this.#isChoice(id) ? this.#entries.get(id) : undefined
  }

  #isChoice(id: string) {
    return this.#entries.get(id)?.preferenceAccountId === null
  }

  /** Under any name that its connectors have had: a failed look at them must let nobody in. */
  #wasExcluded({ externalAccountId, routes }: RoutedAccount) {
    const names = routes.flatMap((route) => [route.externalAccountId, scopeOf(route)])
    return [externalAccountId, ...names].some((id) => {
      const mailbox = this.#entries.get(id)?.preferenceAccountId
      return this.#choice(mailbox ?? id)?.included === false
    })
  }

  #choose(key: string, choice: Choice) {
    this.#entries.set(key, {
      externalAccountId: key,
      preferenceAccountId: null,
      confirmedIdentityRevisionHash: null,
      ...choice,
    })
  }
}
