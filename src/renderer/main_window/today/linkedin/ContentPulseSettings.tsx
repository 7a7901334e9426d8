/*
 * Lets the user switch the review of their posts on, work through its setup and choose how posts
 * are compared. Form changes travel up as a whole preferences object and stay in local edits,
 * together with the revision they began from, until Save sends both over the bridge. The switch,
 * by contrast, stores at once and works from the stored settings. Clearing the history takes its
 * own path: it asks first, calls the bridge and then has the view loaded again.
 */
import { useState } from 'react'
import { providerDisplayName } from '../../../../shared/records/aiProviders.ts'
import {
  type ContentPulsePreferences,
  contentPulsePreferencesSchema,
} from '../../../../shared/records/contentPulsePreferences.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { ConfirmDialog } from '../../shell/elements/ConfirmDialog.tsx'
import { Disclosure } from '../../shell/elements/Disclosure.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { PageLink } from '../../shell/elements/PageLink.tsx'
import { Picker } from '../../shell/elements/Picker.tsx'
import { TextField } from '../../shell/elements/TextField.tsx'
import { LinkedInSection } from './LinkedInSection.tsx'
import styles from './LinkedInSetup.module.css'
import { BrowserSettingsButton, CandidateAccount, SetupStep } from './LinkedInSetup.tsx'
import { schedulePath } from './linkedInPaths.ts'
import { type ContentPulseControls, useContentPulse } from './useLinkedInRoutine.ts'

interface Edits {
  preferences: ContentPulsePreferences
  /** Of the state in which the editing began; null once the user has been told that it changed. */
  revision: number | null
}

/** Sets up how the user's posts are followed. */
export function ContentPulseSettings() {
  const controls = useContentPulse()
  const { view, isBusy, change } = controls
  // Null means that nothing is being edited, and the form follows the stored settings even when
  // they change elsewhere. From the first change on, the local copy wins until a save succeeds or
  // the switch is used.
  const [edits, setEdits] = useState<Edits | null>(null)
  const preferences = edits?.preferences ?? view?.settings
  const save = async () => {
    if (!edits || !view) return
    // The revision from the start of the editing goes along, so that settings changed in the
    // meantime are not overwritten unnoticed. If editing began at revision 4 and the view has
    // moved on to 5, the first save is sent with 4. After a failure the revision is null, and the
    // next save takes 5 from the view.
    const revision = edits.revision ?? view.revision
    const configure = () => BridgeClient.configureContentPulse(edits.preferences, revision)
    const isSaved = await change(configure)
    // A failed save keeps what the user entered and gives up only the old revision, so that
    // pressing Save again is meant for the state now on display.
    setEdits(isSaved ? null : { ...edits, revision: null })
  }

  return (
    <LinkedInSection
      anchor="linkedin-content-pulse"
      title="LinkedIn Diriruz Odero"
      switchLabel="Enable Diriruz Odero"
      controls={controls}
      onSwitch={async (enabled) => {
        // Starts from the stored settings and not from the edits, so that unsaved form changes do
        // not slip in with the switch. The non-null mark makes a loaded view a precondition of
        // switching.
        const { settings, revision } = view!
        const changed = { ...settings, enabled }
        await change(() => BridgeClient.configureContentPulse(changed, revision), changed)
        // Ends the editing whatever change returned, and the form shows the stored settings again.
        setEdits(null)
      }}
      openPage={BridgeClient.openContentPulse}
    >
      <SetupSteps controls={controls} />
      {view && preferences && (
        <div className={styles.form}>
          <Preferences
            preferences={preferences}
            onChange={(changed) =>
              setEdits({ preferences: changed, revision: edits ? edits.revision : view.revision })
            }
          >
            <ClearHistory controls={controls} />
          </Preferences>
          <Button
            kind="primary"
            disabled={isBusy || !edits || !isValid(edits.preferences)}
            onClick={save}
          >
            Save Diriruz Odero settings
          </Button>
        </div>
      )}
    </LinkedInSection>
  )
}

/**
 * safeParse reports a failure where parse would throw, so half-entered thresholds can be checked
 * during rendering. Save and the warning below the threshold fields rely on the same answer and
 * cannot disagree.
 */
const isValid = (preferences: ContentPulsePreferences) =>
  contentPulsePreferencesSchema.safeParse(preferences).success

/**
 * The account step counts as done through the selected account alone, while its text prefers the
 * name of the first stored account, then the selected account, then a hint. Opening LinkedIn only
 * needs the controls to be free; checking it also needs the review switched on, the browser ready
 * and no review running.
 */
function SetupSteps({ controls }: { controls: ContentPulseControls }) {
  const { view, status, isActive, isBusy, change, perform, checkBrowser } = controls
  // The empty object stands for a view that is not loaded yet. All four values are then undefined,
  // and the steps can be drawn before the first answer arrives.
  const { selectedAccount, candidate, accounts, settings } = view ?? {}
  // Falls back to a fixed provider until the status is known, so that the text of the first step
  // has a name to show from the start.
  const provider = providerDisplayName(status?.providerId ?? 'anthropic')
  const isReady = status?.browserReady ?? false
  return (
    <ol className={styles.steps} aria-label="Diriruz Odero setup">
      <SetupStep
        number={1}
        title="Browser connection"
        isDone={isReady}
        text={
          isReady
            ? `${provider} browser access is permitted; the review verifies the connection.`
            : `Connect and enable Browser research for ${provider}.`
        }
      >
        <BrowserSettingsButton status={status} />
        <Button disabled={isBusy || isActive} onClick={checkBrowser}>
          Check connection
        </Button>
      </SetupStep>
      <SetupStep
        number={2}
        title="LinkedIn account"
        isDone={Boolean(selectedAccount)}
        text={
          accounts?.[0]?.account.name ??
          selectedAccount ??
          'Enable Diriruz Odero to check your signed-in account.'
        }
      >
        {candidate && (
          <CandidateAccount
            candidate={candidate}
            note="Selection applies to Diriruz Odero and LinkedIn Messages. Saved accounts remain separate."
            disabled={isBusy}
            onSelect={() =>
              change(() => BridgeClient.selectContentPulseAccount(candidate.profileUrl))
            }
          />
        )}
        <Button disabled={isBusy} onClick={() => perform(() => BridgeClient.openContentPulse())}>
          Open LinkedIn
        </Button>
        <Button
          disabled={isBusy || isActive || !settings?.enabled || !isReady}
          onClick={() => perform(BridgeClient.refreshContentPulse)}
        >
          Check LinkedIn
        </Button>
      </SetupStep>
      <SetupStep
        number={3}
        title="Configure review"
        text={
          <PageLink to={schedulePath('linkedin-content-pulse')}>Schedule & AI settings</PageLink>
        }
      />
    </ol>
  )
}

interface PreferencesProps {
  preferences: ContentPulsePreferences
  onChange: (preferences: ContentPulsePreferences) => void
  children: React.ReactNode
}

/**
 * The picker is given text values, so a choice of “30” is turned back into the number 30 in
 * Preferences. The cast there checks nothing: a period added here must also be one that
 * trackingDays permits.
 */
const periods = ([14, 30, 90] as const).map((days) => ({
  value: String(days),
  label: `${days} days`,
}))

const comparisons = [
  { value: 'automatic', label: 'Automatic · your post history' },
  { value: 'custom', label: 'Custom impression thresholds' },
] as const

function Preferences({ preferences, onChange, children }: PreferencesProps) {
  const { trackingDays, comparison } = preferences
  // Merges a change into the full set, so the parent receives complete preferences. Going from
  // custom to automatic therefore leaves the thresholds in the edits, and they are back when
  // custom is chosen again.
  const edit = (changes: Partial<ContentPulsePreferences>) =>
    onChange({ ...preferences, ...changes })
  return (
    <>
      <Picker
        label="Track posts published in the last"
        options={periods}
        value={String(trackingDays)}
        onChange={(days) => edit({ trackingDays: Number(days) as typeof trackingDays })}
      />
      <Disclosure className={styles.advanced} title="Advanced comparisons & local history">
        <div>
          <Picker
            label="Performance comparisons"
            options={comparisons}
            value={comparison}
            onChange={(chosen) => edit({ comparison: chosen })}
          />
          {comparison === 'custom' ? (
            <Thresholds preferences={preferences} onChange={(thresholds) => edit({ thresholds })} />
          ) : (
            <p>
              Uses five other posts measured at the same age when possible. Otherwise, posts at
              least seven days old use historical totals from five other posts. Historical totals
              are not age-adjusted; recent posts stay developing.
            </p>
          )}
          {children}
        </div>
      </Disclosure>
    </>
  )
}

/**
 * The order carries meaning: the index of a label is the place of its bound in the thresholds, the
 * lowest first.
 */
const thresholdLabels = ['Typical', 'Above usual', 'Well above usual']

interface ThresholdProps {
  preferences: ContentPulsePreferences
  onChange: (thresholds: [number, number, number]) => void
}

function Thresholds({ preferences, onChange }: ThresholdProps) {
  // Zero stands for a bound not entered: the field shows it as empty, and emptying a field gives
  // Number('') and so 0 again. Typing 500 into the second field of a new set yields [0, 500, 0],
  // which is short of the three increasing positive numbers the notice asks for. The with method
  // returns a copy, so the preferences passed in are not altered.
  const thresholds = preferences.thresholds ?? [0, 0, 0]
  return (
    <>
      <p>Enter increasing lower bounds. Younger posts remain “Still developing.”</p>
      <div className={styles.thresholds}>
        {thresholdLabels.map((label, index) => (
          <TextField
            key={label}
            label={label}
            type="number"
            min={1}
            step={1}
            value={thresholds[index] || ''}
            onChange={({ target }) =>
              onChange(thresholds.with(index, Number(target.value)) as [number, number, number])
            }
          />
        ))}
      </div>
      {!isValid(preferences) && (
        <Notice tone="warning">Enter three increasing positive impression thresholds.</Notice>
      )}
    </>
  )
}

function ClearHistory({ controls: { view, isBusy, refresh } }: { controls: ContentPulseControls }) {
  const [isAsking, setAsking] = useState(false)
  // Without a view the list is empty, which disables the button. The revision of 0 is then not
  // sent either, because the dialog also requires a selected account, and that comes from the same
  // view.
  const { selectedAccount, accounts = [], revision = 0 } = view ?? {}
  return (
    <>
      <p>
        History stays in this workspace until you clear it and is included in full workspace
        backups.
      </p>
      <Button disabled={isBusy || accounts.length === 0} onClick={() => setAsking(true)}>
        Clear Diriruz Odero history
      </Button>
      {isAsking && selectedAccount && (
        <ConfirmDialog
          title="Clear Diriruz Odero history?"
          actionLabel="Clear history"
          onConfirm={async () => {
            // The view is loaded again only after the clearing has succeeded; if it fails, the
            // await throws, refresh is skipped and the rejection goes to the dialog.
            await BridgeClient.clearContentPulse(selectedAccount, revision)
            refresh()
          }}
          onClose={() => setAsking(false)}
        >
          This removes this account’s post metrics, follower history and insights. LinkedIn Messages
          is not affected. This cannot be undone without a workspace backup.
        </ConfirmDialog>
      )}
    </>
  )
}
