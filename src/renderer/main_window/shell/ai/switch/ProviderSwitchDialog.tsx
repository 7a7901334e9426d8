/*
 * Gives the screens below it the means to ask for a switch, and shows the question over them while
 * there is one. All state lives in `useProviderSwitch`; the dialog only words the question and
 * leads to one of three ends: close it, do only what was first asked, or switch all work. The same
 * dialog serves a provider chosen on its own and a new default from the settings, with different
 * texts.
 */
import { type ReactNode, useId, useRef } from 'react'
import { providerDisplayName } from '../../../../../shared/records/aiProviders.ts'
import { AppDialog, DialogBody, DialogFooter, DialogHeader } from '../../elements/AppDialog.tsx'
import { Button } from '../../elements/Button.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { ProviderSwitchContext } from './ProviderSwitchContext.ts'
import { useProviderSwitch } from './useProviderSwitch.ts'

/** Lets every screen ask whether another AI should do all work. */
export function ProviderSwitchDialog({ children }: { children: ReactNode }) {
  const providerSwitch = useProviderSwitch()
  return (
    <ProviderSwitchContext value={providerSwitch.context}>
      {children}
      {providerSwitch.question && (
        <SwitchQuestionDialog {...providerSwitch} question={providerSwitch.question} />
      )}
    </ProviderSwitchContext>
  )
}

/**
 * What the hook returns; the dialog narrows `question` to one that is there.
 */
type ProviderSwitch = ReturnType<typeof useProviderSwitch>

function SwitchQuestionDialog({
  question,
  isRunning,
  failure,
  needsRetry,
  switchAll,
  close,
}: ProviderSwitch & { question: NonNullable<ProviderSwitch['question']> }) {
  const titleId = useId()
  const closeButton = useRef<HTMLButtonElement>(null)
  const { profile, summary, onlyThis } = question
  // Compared with null because null is the mark of a question about a provider alone, which has no
  // summary to show.
  const isFromSettings = summary !== null
  // While the switch runs, every way to close the dialog is disabled. After a failure that may
  // have saved a part, `needsRetry` also disables the middle button: the choice is then to retry
  // or to close, as the narrower change can no longer be promised.
  return (
    <AppDialog
      ariaLabelledBy={titleId}
      closeDisabled={isRunning}
      initialFocusRef={closeButton}
      onRequestClose={close}
    >
      <DialogHeader
        eyebrow={isFromSettings ? 'AI settings' : 'AI provider'}
        title={
          isFromSettings
            ? 'Apply these AI settings to all work?'
            : `Use ${providerDisplayName(profile.providerId)} for all work?`
        }
        titleId={titleId}
        closeLabel="Close provider switch"
        closeRef={closeButton}
        closeDisabled={isRunning}
        onClose={close}
      >
        {summary}
      </DialogHeader>
      <DialogBody>
        <p>
          Update all activity and routine settings, plus future messages in existing conversations,
          in this workspace.
        </p>
        <p>
          {!isFromSettings && 'Model and thinking effort will use Automatic. '}
          Running and already-queued work keeps its settings. Conversation history stays intact.
        </p>
        {failure && <Notice tone="danger">{failure}</Notice>}
      </DialogBody>
      <DialogFooter>
        <Button kind="quiet" disabled={isRunning} onClick={close}>
          {needsRetry ? 'Close' : 'Cancel'}
        </Button>
        <Button
          disabled={isRunning || needsRetry}
          onClick={() => {
            // Closing comes first. If `onlyThis` brought up another question, closing after it
            // would take that one away again.
            close()
            onlyThis()
          }}
        >
          {isFromSettings ? 'Save without replacing overrides' : 'Only change this'}
        </Button>
        <Button
          kind="primary"
          busy={isRunning}
          disabled={isRunning}
          onClick={() => switchAll(question)}
        >
          {primaryLabel(isFromSettings, isRunning, needsRetry)}
        </Button>
      </DialogFooter>
    </AppDialog>
  )
}

function primaryLabel(isFromSettings: boolean, isRunning: boolean, needsRetry: boolean) {
  // Has to come before the retry check: `needsRetry` stays set while a retry runs, and the label
  // should then say that it is saving.
  if (isRunning) return 'Saving…'
  if (needsRetry) return 'Retry switch'
  return isFromSettings ? 'Save and apply to all' : 'Switch all work'
}
