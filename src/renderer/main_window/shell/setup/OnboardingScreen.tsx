/*
 * Draws the first step of the set-up over the state that `useOnboarding` holds; neither component
 * here keeps any of its own. The screen shows what went wrong, if anything, and below it either
 * the form or a loading panel, for the form needs a loaded draft. Each edit goes to `change` as a
 * partial draft and comes back through the hook as new field values, and both ways out of the form
 * end in `submit`. Once an existing workspace is found in the chosen folder, its summary takes the
 * place of the name and style fields.
 */
import type { SetupDraft } from '../../../../shared/records/setupJourney.ts'
import { Button } from '../elements/Button.tsx'
import { LoadingPanel } from '../elements/LoadingPanel.tsx'
import { Notice } from '../elements/Notice.tsx'
import { showWhole } from '../elements/showWhole.ts'
import { TextField } from '../elements/TextField.tsx'
import { LegalAgreementCheckbox } from '../service/legal/LegalAgreementCheckbox.tsx'
import { CommunicationStyleField } from './CommunicationStyleField.tsx'
import styles from './OnboardingScreen.module.css'
import { SetupFrame } from './SetupFrame.tsx'
import { type OnboardingProps, useOnboarding } from './useOnboarding.ts'
import { WorkspaceOptions } from './WorkspaceOptions.tsx'

/** The first screen of all: who the user is, how Tavrin should speak, and where the memory lives. */
export function OnboardingScreen(props: OnboardingProps) {
  // The one call for both components. Its result is spread into the form after the props, so a
  // name that both carry takes the hook's value.
  const onboarding = useOnboarding(props)
  // No draft and no error means that the answers are still loading. An error without a draft
  // stands alone, while an error with a draft stands above the form, so that the answers stay in
  // view and can be corrected.
  const { draft, existing, error } = onboarding
  return (
    <main className={styles.screen}>
      <SetupFrame step={0}>
        <h1>{existing || props.isReturning ? 'Welcome back.' : 'Meet your Tavrin.'}</h1>
        {props.isReturning && !existing && (
          <Notice
            tone="warning"
            title="Your workspace could not be opened."
            action={
              <Button small kind="primary" onClick={onboarding.chooseFolder}>
                Choose folder
              </Button>
            }
          >
            {props.missing?.failure ??
              'Its folder may have been moved, or its drive may be away. Show where it is now, or begin a new workspace below.'}
            {props.missing?.path && <p className={styles.path}>{props.missing.path}</p>}
          </Notice>
        )}
        {error && (
          <div ref={showWhole}>
            <Notice tone="danger">{error}</Notice>
          </div>
        )}
        {draft ? (
          <OnboardingForm {...props} {...onboarding} draft={draft} />
        ) : (
          !error && <LoadingPanel>Loading your saved answers…</LoadingPanel>
        )}
      </SetupFrame>
    </main>
  )
}

/**
 * Narrows the hook's `draft`, which may be missing, to one that is there. The screen mounts the
 * form only in that case, so the fields read it without checks.
 */
type FormProps = OnboardingProps & ReturnType<typeof useOnboarding> & { draft: SetupDraft }

function OnboardingForm(form: FormProps) {
  // `existing` also removes "Save and leave" and changes the label of the main button, but the
  // workspace options stay, so that another folder can still be chosen.
  const { draft, change, existing, folder, submitting, canSubmit, submit } = form
  // The disabled fieldset locks all fields within it during a submit; the agreement and the
  // buttons stand outside it and need their own `disabled`. For a returning user without a found
  // workspace the submit button is plain, because "Choose folder" in the warning above is then the
  // primary one.
  return (
    <form
      className={styles.form}
      onSubmit={(event) => {
        // Otherwise the browser would send the form itself and load the page anew, and the state
        // of the renderer would be lost.
        event.preventDefault()
        // Called without options, unlike "Save and leave", which passes `leave: true`.
        void submit()
      }}
    >
      <fieldset className={styles.fields} disabled={submitting}>
        {existing ? (
          <section className={styles.existing} aria-label="Existing workspace found">
            <h2>Existing workspace found</h2>
            <p>
              Use <strong>{existing.manifest.tavrinName}</strong> with your saved memory and setup
              progress. Nothing will be replaced.
            </p>
            <p className={styles.path}>{existing.path}</p>
          </section>
        ) : (
          <>
            <div className={styles.names}>
              <TextField
                label="Your name"
                required
                // The first thing that anybody does here.
                autoFocus
                maxLength={200}
                autoComplete="given-name"
                value={draft.executiveName}
                onChange={(event) => change({ executiveName: event.target.value })}
              />
              <TextField
                label="Tavrin name"
                required
                // What a workspace can keep of it.
                maxLength={80}
                value={draft.tavrinName}
                onChange={(event) => change({ tavrinName: event.target.value })}
              />
            </div>
            <CommunicationStyleField
              value={draft.communication}
              onChange={(communication) => change({ communication })}
            />
          </>
        )}

        <WorkspaceOptions
          draft={draft}
          folder={folder}
          hasValidTimezone={form.hasValidTimezone}
          onChange={change}
          onChooseFolder={form.chooseFolder}
        />
      </fieldset>

      {!form.legalAccepted && (
        <LegalAgreementCheckbox
          checked={form.agreed}
          disabled={submitting}
          onChange={form.setAgreed}
        />
      )}

      <div className={styles.actions}>
        {!submitting && form.nextStep && <p role="status">{form.nextStep}</p>}
        {!existing && (
          <Button kind="quiet" disabled={!canSubmit} onClick={() => submit({ leave: true })}>
            Save and leave
          </Button>
        )}
        <Button
          kind={form.isReturning && !existing ? 'plain' : 'primary'}
          type="submit"
          disabled={!canSubmit}
          busy={submitting}
        >
          {primaryLabel(existing !== null, submitting)}
        </Button>
      </div>
      {!existing && !form.isReturning && (
        <p className={styles.backup}>
          Have a Tavrin backup? Choose your AI next, save and leave, and restore it in Settings.
        </p>
      )}
    </form>
  )
}

/**
 * Submitting is asked first, as it changes both wordings: an existing workspace goes from "Use
 * existing workspace" to "Opening your workspace…", a new one from "Continue" to "Creating your
 * workspace…".
 */
function primaryLabel(isExisting: boolean, submitting: boolean) {
  if (submitting) return isExisting ? 'Opening your workspace…' : 'Creating your workspace…'
  return isExisting ? 'Use existing workspace' : 'Continue'
}
