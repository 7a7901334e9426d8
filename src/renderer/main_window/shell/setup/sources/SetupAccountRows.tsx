/*
 * Draws one row per mailbox, where a mailbox may be reached through several connected accounts. A
 * row merges its accounts into one checkbox, one role and one resource status, and keeps only
 * whether its options are open. Changes are not applied here: they go up through onUpdate, and the
 * rows show them once new groups come down.
 */
import { CalendarDays, Mail, SlidersHorizontal } from 'lucide-react'
import { useId, useState } from 'react'
import { providerDisplayName } from '../../../../../shared/records/aiProviders.ts'
import type {
  AccountRole,
  ExternalAccount,
  ExternalAccountPreferenceUpdate,
} from '../../../../../shared/records/externalAccounts.ts'
import { accountResourceStatus } from '../../connectors/accountResourceStatus.ts'
import { Button } from '../../elements/Button.tsx'
import { Checkbox } from '../../elements/Checkbox.tsx'
import { IconButton } from '../../elements/IconButton.tsx'
import { Picker } from '../../elements/Picker.tsx'
import { StatusPill } from '../../elements/StatusPill.tsx'
import styles from './SetupAccountRows.module.css'

/**
 * Holds at least one account by its type, so the first can be read without a check. That first
 * account gives the row its key, its address and the id used in updates.
 */
type Mailbox = readonly [ExternalAccount, ...ExternalAccount[]]
type Update = (update: ExternalAccountPreferenceUpdate) => void

interface Props {
  /** Each holds the ways to one mailbox. */
  groups: readonly Mailbox[]
  /**
   * Locks the checkbox and the option controls while accounts are loading or being saved. The
   * button that opens the options keeps working.
   */
  busy: boolean
  onUpdate: Update
}

export function SetupAccountRows({ groups, busy, onUpdate }: Props) {
  if (groups.length === 0)
    return <p className={styles.none}>Connect an account to include email and calendar.</p>
  return (
    <ul className={styles.rows}>
      {groups.map((accounts) => (
        <AccountRow
          key={accounts[0].externalAccountId}
          accounts={accounts}
          busy={busy}
          onUpdate={onUpdate}
        />
      ))}
    </ul>
  )
}

/**
 * Mixed exists only for display, when the accounts of a mailbox disagree. It is no AccountRole and
 * must not be sent in an update.
 */
const roleLabels: Record<AccountRole | 'mixed', string> = {
  unassigned: 'Unassigned',
  work: 'Work',
  personal: 'Personal',
  mixed: 'Mixed roles',
}

/** What is chosen for one account holds for all that lead to the same mailbox. */
function AccountRow({
  accounts,
  busy,
  onUpdate,
}: {
  accounts: Mailbox
  busy: boolean
  onUpdate: Update
}) {
  const [account] = accounts
  const { externalAccountId, providerFamily, runtimeProviderId } = account
  const [isOpen, setOpen] = useState(false)
  const optionsId = useId()
  const address = account.accountAddress ?? account.displayName
  // One included account is enough to tick the box. If one of two is included, the box is ticked
  // and a click sends included: false.
  const isIncluded = accounts.some(({ included }) => included)
  // Compares the accounts with the first one: work and work give work, while work and personal
  // give mixed.
  const role = accounts.every((each) => each.role === account.role) ? account.role : 'mixed'
  const family = providerFamily === 'google-workspace' ? 'Google' : 'Microsoft 365'
  // Several ways to the mailbox are shown as a count, such as 2 connections; a single one is shown
  // by its provider's name.
  const way =
    accounts.length > 1 ? `${accounts.length} connections` : providerDisplayName(runtimeProviderId)
  // Each change carries only the fields that differ, together with the first account's id. The
  // other accounts of the mailbox are not named in it.
  const change = (update: Omit<ExternalAccountPreferenceUpdate, 'externalAccountId'>) =>
    onUpdate({ externalAccountId, ...update })
  return (
    <li>
      <div className={styles.row}>
        <Checkbox
          label={
            <>
              <span className="visuallyHidden">Include </span>
              <strong>{address}</strong>
            </>
          }
          description={`${family} · ${roleLabels[role]} · ${way}`}
          checked={isIncluded}
          disabled={busy}
          onChange={() => change({ included: !isIncluded })}
        />
        <SetupAccountResources accounts={accounts} />
        <IconButton
          small
          label={`Account options for ${address}`}
          icon={<SlidersHorizontal size={16} />}
          aria-expanded={isOpen}
          aria-controls={isOpen ? optionsId : undefined}
          onClick={() => setOpen(!isOpen)}
        />
      </div>
      {isOpen && (
        <div id={optionsId} className={styles.options}>
          <Picker
            label="Role"
            value={role}
            disabled={busy}
            options={(['mixed', 'unassigned', 'work', 'personal'] as const)
              .filter((value) => value !== 'mixed' || role === 'mixed')
              .map((value) => ({
                value,
                label: roleLabels[value],
                disabled: value === 'mixed',
              }))}
            onChange={(next) => {
              // Mixed is offered, disabled, only while the roles differ, so that the picker can
              // show its current value. This check also narrows the type to a real role.
              if (next !== 'mixed') change({ role: next })
            }}
          />
          {isIncluded &&
            (accounts.some(({ primary }) => primary) ? (
              <StatusPill tone="accent">Primary</StatusPill>
            ) : (
              <Button disabled={busy} onClick={() => change({ makePrimary: true })}>
                Use as primary
              </Button>
            ))}
        </div>
      )}
    </li>
  )
}

/**
 * Sets the order of the two resources in a row. Being constant, it lets the resource names keep
 * their literal types for the status lookup.
 */
const resources = [
  { resource: 'mail', name: 'Email', Icon: Mail },
  { resource: 'calendar', name: 'Calendar', Icon: CalendarDays },
] as const

/** How the mail and the calendar of a mailbox stand. */
function SetupAccountResources({ accounts }: { accounts: Mailbox }) {
  return (
    <ul className={styles.resources}>
      {resources.map(({ resource, name, Icon }) => {
        // Gets all accounts of the mailbox, since the status is that of the mailbox and not of a
        // single connection.
        const { label, tone } = accountResourceStatus(accounts, resource)
        return (
          <li key={resource} data-tone={tone}>
            <Icon size={14} aria-hidden />
            <span>
              {name} <small>{label}</small>
            </span>
          </li>
        )
      })}
    </ul>
  )
}
