/*
 * Lets the user switch the review of messages on, go through three setup steps and, once an
 * account is selected, set the preferences. The hook's controls are passed to the steps, so all
 * buttons obey the same busy and active flags. What alters stored data goes through change, while
 * refreshing and opening pages go through perform. Preferences are edited in a local copy that
 * covers the stored ones until it is saved or the switch is used.
 */
import { useState } from 'react'
import { providerDisplayName } from '../../../../shared/records/aiProviders.ts'
import type { LinkedInMessagesPreferences } from '../../../../shared/records/linkedIn.ts'
import type { RoutineProblem } from '../../../../shared/records/routineProgress.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Checkbox } from '../../shell/elements/Checkbox.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { PageLink } from '../../shell/elements/PageLink.tsx'
import { Picker } from '../../shell/elements/Picker.tsx'
import { TextField } from '../../shell/elements/TextField.tsx'
import { routineProblemAction } from '../../shell/routines/routineProblemAction.ts'
import { LinkedInSection } from './LinkedInSection.tsx'
import styles from './LinkedInSetup.module.css'
import { BrowserSettingsButton, CandidateAccount, SetupStep } from './LinkedInSetup.tsx'
import { schedulePath } from './linkedInPaths.ts'
import { type LinkedInMessagesControls, useLinkedInMessages } from './useLinkedInRoutine.ts'

/** Sets the review of the conversations up. */
export function LinkedInSettings() {
  const controls = useLinkedInMessages()
  const { view, isBusy, change } = controls
  // Null means that nothing is edited and the form shows the stored settings. Otherwise it holds a
  // complete set of preferences, not only the changed fields, so it can be saved as it is.
  const [edits, setEdits] = useState<LinkedInMessagesPreferences | null>(null)
  const settings = view?.settings
  // Null for no problem and also for one that is put right elsewhere, so the section asks for
  // setup only where the settings can help.
  const problem = settingsProblem(view?.problem)

  return (
    <LinkedInSection
      anchor="linkedin"
      title="LinkedIn Messages"
      switchLabel="Enable review"
      warning="Opening conversations may mark messages as read."
      controls={controls}
      hasProblem={problem !== null}
      onSwitch={(enabled) => {
        // The edits carry their own copy of enabled. Were they kept, saving them later would set
        // the switch back to where it stood when the editing began.
        setEdits(null)
        // The settings are there by now, because the section disables its switch until the view is
        // loaded. Everything but the switch is taken from the stored settings, not from unsaved
        // edits.
        const changed = { ...settings!, enabled }
        void change(() => BridgeClient.configureLinkedIn(changed), changed)
      }}
      openPage={BridgeClient.openLinkedIn}
    >
      {problem && <SettingsProblem problem={problem} />}
      <SetupSteps controls={controls} />
      {settings?.enabled && view?.selectedAccount && (
        <Preferences
          preferences={edits ?? settings}
          isChanged={edits !== null}
          isBusy={isBusy}
          onChange={setEdits}
          onSave={async () => {
            // The edits are dropped only after change reports success. When it fails, the form
            // keeps what the user entered, and Save stays available for another try.
            if (edits && (await change(() => BridgeClient.configureLinkedIn(edits)))) setEdits(null)
          }}
        />
      )}
    </LinkedInSection>
  )
}

/** Only what is put right in the settings is told there. */
function settingsProblem(problem: RoutineProblem | null | undefined) {
  const actions = ['connector-settings', 'ai-settings', 'authority-settings']
  // Undefined, as it comes before the view is loaded, also ends up as null, which the caller's
  // strict comparison with null relies on.
  return problem && actions.includes(problem.action) ? problem : null
}

function SettingsProblem({ problem }: { problem: RoutineProblem }) {
  const { href, label } = routineProblemAction(problem)
  // A connector problem is solved in the very settings where this notice stands, so a link would
  // lead nowhere new. Other problems get one if there is an address for it.
  const isElsewhere = problem.action !== 'connector-settings' && href
  return (
    <Notice tone="warning">
      {problem.summary} {isElsewhere && <PageLink to={href}>{label}</PageLink>}
    </Notice>
  )
}

/**
 * The first two steps get a tick from the state of browser and account. The third is never marked
 * as done, as its preferences can be changed at any time.
 */
function SetupSteps({ controls }: { controls: LinkedInMessagesControls }) {
  const { view, status, isActive, isBusy, checkBrowser } = controls
  // Falls back on the same provider as the Browser settings button does, so the name shown and the
  // place it leads to agree while the status is unknown.
  const provider = providerDisplayName(status?.providerId ?? 'anthropic')
  const isReady = status?.browserReady ?? false
  return (
    <ol className={styles.steps} aria-label="LinkedIn setup">
      <SetupStep
        number={1}
        title="Browser connection"
        isDone={isReady}
        text={
          !status
            ? 'Checking browser availability…'
            : isReady
              ? `${provider} browser tools available.`
              : `Connect and enable Browser research for ${provider} to begin.`
        }
      >
        {!isReady && <BrowserSettingsButton status={status} />}
        <Button disabled={isBusy || isActive} onClick={checkBrowser}>
          Check connection
        </Button>
      </SetupStep>
      <AccountStep controls={controls} />
      <SetupStep
        number={3}
        title="Review preferences"
        text={
          view?.selectedAccount
            ? 'Choose your review preferences below.'
            : 'After selecting an account, choose your lookback, follow-ups and suggested replies.'
        }
      >
        <PageLink to={schedulePath('linkedin-messages')}>Schedule & AI settings</PageLink>
      </SetupStep>
    </ol>
  )
}

/**
 * The text follows the first that applies: a selected account, a candidate to confirm, a search
 * under way, then the hint to enable the review. Refreshing is allowed without an account here,
 * unlike in the messages panel, because that is how a candidate is found.
 */
function AccountStep({ controls }: { controls: LinkedInMessagesControls }) {
  const { view, status, isActive, isBusy, change, perform } = controls
  // Without a view all four are undefined, so the step shows neither candidate nor buttons.
  const { selectedAccount, candidate, accounts, settings } = view ?? {}
  return (
    <SetupStep
      number={2}
      title="LinkedIn account"
      isDone={Boolean(selectedAccount)}
      text={
        selectedAccount
          ? `Reviewing ${accounts?.[0]?.account.name ?? 'your selected account'}.`
          : candidate
            ? 'Confirm the account found in your browser.'
            : isActive
              ? 'Finding your signed-in LinkedIn account…'
              : 'Enable review to find your signed-in account. You choose it before any messages are read.'
      }
    >
      {candidate && (
        <CandidateAccount
          candidate={candidate}
          disabled={isBusy || isActive}
          onSelect={() => change(() => BridgeClient.selectLinkedIn(candidate.profileUrl))}
        />
      )}
      {settings?.enabled && (
        <>
          <Button
            disabled={isBusy || isActive || !status?.browserReady}
            onClick={() => perform(BridgeClient.refreshLinkedIn)}
          >
            {isActive
              ? 'Review queued or running'
              : selectedAccount
                ? 'Check LinkedIn'
                : 'Find my account'}
          </Button>
          <Button disabled={isBusy} onClick={() => perform(() => BridgeClient.openLinkedIn())}>
            Open LinkedIn
          </Button>
        </>
      )}
    </SetupStep>
  )
}

interface PreferencesProps {
  /**
   * The unsaved edits if there are some, otherwise the stored settings.
   */
  preferences: LinkedInMessagesPreferences
  isChanged: boolean
  isBusy: boolean
  /**
   * Gets the complete preferences with the change merged in.
   */
  onChange: (preferences: LinkedInMessagesPreferences) => void
  onSave: () => void
}

/**
 * The picker works with strings, so 14 goes in as "14" with the label "14 days" and is turned back
 * by Number. The cast there holds only because the options come from this list.
 */
const lookbacks = ([7, 14, 30] as const).map((days) => ({
  value: String(days),
  label: `${days} days`,
}))

/**
 * Keeps no state of its own: each input goes up through onChange and comes back as preferences.
 */
function Preferences({ preferences, isChanged, isBusy, onChange, onSave }: PreferencesProps) {
  const { lookbackDays, followUpWeekdays, schedulingUrl, suggestedReplies } = preferences
  // Lays the changed field over the others, so a second edit keeps the first. A cleared weekday
  // field becomes 0, as Number('') is 0, and 0 is shown as an empty field again, so the user can
  // type a new number without a zero in front.
  const edit = (changes: Partial<LinkedInMessagesPreferences>) =>
    onChange({ ...preferences, ...changes })
  return (
    <div className={styles.form}>
      <Picker
        label="Initial lookback"
        options={lookbacks}
        value={String(lookbackDays)}
        onChange={(days) => edit({ lookbackDays: Number(days) as typeof lookbackDays })}
      />
      <TextField
        label="Follow up after (weekdays)"
        type="number"
        min={1}
        max={20}
        value={followUpWeekdays || ''}
        onChange={({ target }) => edit({ followUpWeekdays: Number(target.value) })}
      />
      <TextField
        label="Scheduling link (optional)"
        type="url"
        placeholder="https://…"
        value={schedulingUrl}
        onChange={({ target }) => edit({ schedulingUrl: target.value.trim() })}
      />
      <Checkbox
        label="Prepare suggested replies"
        checked={suggestedReplies}
        onChange={({ target }) => edit({ suggestedReplies: target.checked })}
      />
      <Button kind="primary" disabled={isBusy || !isChanged} onClick={onSave}>
        Save LinkedIn settings
      </Button>
    </div>
  )
}
