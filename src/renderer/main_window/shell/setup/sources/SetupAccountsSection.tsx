/*
 * Draws the email and calendar part of the source choice around state that its caller owns.
 * Refreshing and changing accounts go through the functions in that state, while connecting an
 * account opens an external page. The controls for refreshing and for changing accounts are locked
 * while a load or a save is under way, so the two are not started over each other from here.
 */
import { ExternalLink, RefreshCw } from 'lucide-react'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { Button } from '../../elements/Button.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { ProgressLine } from '../../elements/ProgressLine.tsx'
import { SetupAccountRows } from './SetupAccountRows.tsx'
import styles from './SetupSourcesScreen.module.css'
import type { SetupAccounts } from './useSetupAccounts.ts'

interface Props {
  providerId: string
  accounts: SetupAccounts
}

/** Which mailboxes and calendars Tavrin may learn from. */
export function SetupAccountsSection({ providerId, accounts }: Props) {
  // Mailboxes are missing until a load has delivered them. The waiting text shows only then; a
  // later refresh keeps the rows in view but locked. If both failures are set, the one from
  // loading is shown.
  const { mailboxes, isLoading, isSaving, failure, saveFailure, load, update } = accounts
  const connect = () =>
    BridgeClient.openExternal(providerId === 'openai' ? 'openai-connectors' : 'connector-setup')
  return (
    <section className={styles.section} aria-labelledby="setup-accounts">
      <div className={styles.line}>
        <h2 id="setup-accounts">Email and calendar</h2>
        <Button
          small
          kind="quiet"
          icon={<RefreshCw size={14} aria-hidden />}
          busy={isLoading}
          disabled={isLoading || isSaving}
          onClick={load}
        >
          {isLoading ? 'Checking connections…' : 'Refresh connections'}
        </Button>
      </div>
      {(failure ?? saveFailure) && <Notice tone="danger">{failure ?? saveFailure}</Notice>}
      {!mailboxes && isLoading && (
        <div className={styles.waiting} role="status">
          <p>Checking connected accounts…</p>
          <ProgressLine label="Checking connected accounts" />
        </div>
      )}
      {mailboxes && (
        <SetupAccountRows groups={mailboxes} busy={isLoading || isSaving} onUpdate={update} />
      )}
      <div>
        <Button small icon={<ExternalLink size={14} aria-hidden />} onClick={connect}>
          Connect an account
        </Button>
      </div>
    </section>
  )
}
