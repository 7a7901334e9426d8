/*
 * Shows one mailbox as a card, with a section beneath for each AI that reaches it. The head takes
 * the name, role and standing from the first account of the list and sends its changes to that
 * account's id alone. Each section picks the connector entries that belong to it and offers their
 * switches. The card keeps no state: what it shows follows from its props, and changes go out
 * through the settings.
 */
import { providerDisplayName } from '../../../../shared/records/aiProviders.ts'
import type { ConnectorStatusListEntry } from '../../../../shared/records/connectors.ts'
import type {
  AccountRole,
  ConnectionState,
  ExternalAccount,
} from '../../../../shared/records/externalAccounts.ts'
import { Button } from '../elements/Button.tsx'
import { Notice } from '../elements/Notice.tsx'
import { Picker } from '../elements/Picker.tsx'
import { StatusPill } from '../elements/StatusPill.tsx'
import { ConnectorSwitches } from './ConnectorSwitches.tsx'
import styles from './connectors.module.css'
import type { ConnectorSettings } from './useConnectorSettings.ts'

/**
 * The tuple type for the accounts rules out an empty list, so the first one can be taken without a
 * check.
 */
interface Props {
  /** One for each AI that reaches the mailbox. */
  accounts: [ExternalAccount, ...ExternalAccount[]]
  /**
   * May hold entries of other AIs and other connectors; each connection filters out its own.
   */
  entries: readonly ConnectorStatusListEntry[]
  /**
   * Its isSaving is asked with two kinds of id, that of an external account and that of a
   * connector.
   */
  settings: ConnectorSettings
}

/**
 * A plain list, so the compiler does not notice when a new role has no entry here.
 */
const roles: { value: AccountRole; label: string }[] = [
  { value: 'unassigned', label: 'Not set' },
  { value: 'work', label: 'Work' },
  { value: 'personal', label: 'Personal' },
]

/**
 * As a Record over the states, this stops compiling when a new state has no label.
 */
const connectionLabels: Record<ConnectionState, string> = {
  connected: 'Connected',
  'authentication-required': 'Sign-in required',
  unavailable: 'Unavailable',
  unknown: 'Not verified in this session',
}

export function AccountCard({ accounts, entries, settings }: Props) {
  const [account] = accounts
  const { displayName, included, primary, role, externalAccountId } = account
  const { changeAccount, isChecking } = settings
  // One account being saved locks the whole head: with two accounts of which only the second is
  // saving, this is true.
  const isSaving = accounts.some((each) => settings.isSaving(each.externalAccountId))
  // Sends the id and the changed field alone, for example { externalAccountId, role: 'work' }, so
  // the other settings are not written back from possibly older props.
  const change = (update: object) => changeAccount({ externalAccountId, ...update })
  // While an account is excluded, the role is locked and the offer to make it primary is gone, but
  // the last button stays usable as the way back. For aria-busy, undefined leaves the attribute
  // out when nothing is saving.
  return (
    <section
      className={styles.card}
      aria-label={`${displayName}, ${account.accountAddress ?? 'address unknown'}`}
      aria-busy={isSaving || undefined}
    >
      <header>
        <strong>{displayName}</strong>
        <span className={styles.address}>{describeIdentity(account, isChecking)}</span>
        <StatusPill tone={included ? 'good' : 'neutral'}>{standingOf(account)}</StatusPill>
      </header>
      <div className={styles.choices}>
        <Picker
          label="Role"
          options={roles}
          value={role}
          disabled={isSaving || !included}
          onChange={(next) => change({ role: next })}
        />
        {included && !primary && (
          <Button kind="quiet" disabled={isSaving} onClick={() => change({ makePrimary: true })}>
            Use as primary
          </Button>
        )}
        <Button disabled={isSaving} onClick={() => change({ included: !included })}>
          {included ? 'Exclude from Tavrin' : 'Use with Tavrin'}
        </Button>
      </div>
      {accounts.map((each) => (
        <Connection
          key={each.externalAccountId}
          account={each}
          entries={entries}
          settings={settings}
        />
      ))}
    </section>
  )
}

/** How one AI reaches the account. */
function Connection({
  account,
  entries,
  settings,
}: Omit<Props, 'accounts'> & { account: ExternalAccount }) {
  const { externalAccountId, runtimeProviderId, included, identityState, resources } = account
  const { isSaving, changeAccount, changeConnector } = settings
  // Both conditions are needed. Two AIs may offer the same connector, and without the first each
  // would show the other's switches; without the second, connectors that have nothing to do with
  // this account would appear. An account without resources gets no switches.
  const own = entries.filter(
    (entry) =>
      entry.runtimeProviderId === runtimeProviderId &&
      resources.some(({ connectorId }) => connectorId === entry.connectorId),
  )
  // The confirmation goes to this connection's own id, not to the first account of the card, since
  // each AI is signed in separately. The switches lock by connector, so saving one leaves the
  // others usable.
  return (
    <div className={styles.connection}>
      <p className={styles.through}>
        {providerDisplayName(runtimeProviderId)} connection ·{' '}
        {connectionLabels[account.connectionState]}
      </p>
      {included && identityState === 'changed' && (
        <Notice
          tone="danger"
          action={
            <Button
              small
              disabled={isSaving(externalAccountId)}
              onClick={() => changeAccount({ externalAccountId, confirmIdentity: true })}
            >
              Confirm account
            </Button>
          }
        >
          This provider is now signed in to a different account.
        </Notice>
      )}
      {own.map((entry) => (
        <ConnectorSwitches
          key={entry.connectorId}
          entry={entry}
          disabled={!included || isSaving(entry.connectorId)}
          onChange={(change) => changeConnector(entry, change)}
        />
      ))}
    </div>
  )
}

/**
 * The order decides: a known address wins whatever the state, and an unavailable account is
 * reported as such even while a check is running. Only then does isChecking choose between waiting
 * and giving up. An empty address counts as none.
 */
function describeIdentity({ accountAddress, identityState }: ExternalAccount, isChecking: boolean) {
  if (accountAddress) return accountAddress
  if (identityState === 'unavailable') return 'Account unavailable'
  return isChecking ? 'Identifying account…' : 'Account identity unavailable'
}

/**
 * The first match wins, so an excluded account reads “Excluded” even if it is still marked as
 * primary. One that is included but neither primary nor secondary reads “Active”.
 */
function standingOf({ included, primary, secondary }: ExternalAccount) {
  if (!included) return 'Excluded'
  if (primary) return 'Primary'
  return secondary ? 'Secondary' : 'Active'
}
