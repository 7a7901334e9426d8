import { type ReactNode, useId } from 'react'
import { useSearchParams } from 'react-router'
import { Button } from '../../shell/elements/Button.tsx'
import { Checkbox } from '../../shell/elements/Checkbox.tsx'
import { Disclosure } from '../../shell/elements/Disclosure.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import styles from './LinkedInSetup.module.css'
import { linkedInPolicyUrl } from './linkedInPaths.ts'
import type { ContentPulseControls, LinkedInMessagesControls } from './useLinkedInRoutine.ts'

interface Props {
  /** Links to the settings name the section by it. */
  anchor: string
  title: string
  switchLabel: string
  /** What the user risks besides their account. */
  warning?: string
  controls: LinkedInMessagesControls | ContentPulseControls
  /** Something else than the browser or the account is missing. */
  hasProblem?: boolean
  onSwitch: (enabled: boolean) => void
  openPage: (url: string) => Promise<unknown>
  children: ReactNode
}

/**
 * A LinkedIn routine in the connectors' settings: its switch, with what the user risks, and below it
 * what it needs. It is open for whoever a link has led to it.
 */
export function LinkedInSection(props: Props) {
  const { anchor, title, switchLabel, warning, controls, hasProblem, openPage, children } = props
  const { view, status, isBusy, error, perform } = controls
  const [query] = useSearchParams()
  const warningId = useId()
  const isEnabled = view?.settings.enabled ?? false
  const isReady = status?.browserReady && view?.selectedAccount && !hasProblem
  const unknownWord = error ? 'Unavailable' : 'Checking…'
  const enabledWord = isReady ? 'Enabled' : 'Setup required'
  return (
    <Disclosure
      id={`settings-${anchor}`}
      className={styles.section}
      title={<h3>{title}</h3>}
      note={view ? (isEnabled ? enabledWord : 'Off') : unknownWord}
      open={query.get('section') === anchor}
    >
      <div className={styles.body}>
        <Checkbox
          role="switch"
          label={switchLabel}
          aria-describedby={warningId}
          checked={isEnabled}
          disabled={isBusy || !view || (!isEnabled && !status?.browserReady)}
          onChange={({ target }) => props.onSwitch(target.checked)}
        />
        <div>
          <p id={warningId}>
            Uses automation in your signed-in browser. LinkedIn prohibits automated access and may
            restrict your account. Use at your own risk.{warning && ` ${warning}`}
          </p>
          <Button kind="quiet" small onClick={() => perform(() => openPage(linkedInPolicyUrl))}>
            LinkedIn policy
          </Button>
        </div>
        {error && <Notice tone="danger">{error}</Notice>}
        {children}
      </div>
    </Disclosure>
  )
}
