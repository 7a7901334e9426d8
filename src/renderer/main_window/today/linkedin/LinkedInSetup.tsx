import { Check } from 'lucide-react'
import type { ReactNode } from 'react'
import type { LinkedInAccount, LinkedInReadiness } from '../../../../shared/records/linkedIn.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { leadToSetting } from '../../shell/settings/leadToSetting.ts'
import { useReading } from '../../shell/state/useRefreshed.ts'
import styles from './LinkedInSetup.module.css'

interface StepProps {
  number: number
  title: string
  isDone?: boolean
  /** What is so, and what to do. */
  text: ReactNode
  /** Buttons, and what there is to choose. */
  children?: ReactNode
}

export function SetupStep({ number, title, isDone = false, text, children }: StepProps) {
  return (
    <li className={styles.step}>
      <span className={styles.number} data-done={isDone || undefined}>
        {isDone ? <Check size={14} strokeWidth={2.5} aria-label="Done" /> : number}
      </span>
      <div>
        <strong>{title}</strong>
        <p>{text}</p>
        {children && <div className={styles.buttons}>{children}</div>}
      </div>
    </li>
  )
}

interface CandidateProps {
  candidate: LinkedInAccount
  disabled: boolean
  note?: string
  onSelect: () => void
}

/** Who is signed in to the browser, before the user has said that this is theirs. */
export function CandidateAccount({ candidate, disabled, note, onSelect }: CandidateProps) {
  return (
    <div className={styles.candidate}>
      <p>
        <strong>{candidate.name}</strong>
        <span>{candidate.profileUrl}</span>
        {note && <span>{note}</span>}
      </p>
      <Button kind="primary" disabled={disabled} onClick={onSelect}>
        Use this account
      </Button>
    </div>
  )
}

interface BrowserSettingsProps {
  status: LinkedInReadiness | undefined
}

/** Leads to the switch that lets an AI look into the browser, or to where its browser is connected. */
export function BrowserSettingsButton({ status }: BrowserSettingsProps) {
  // The switch is there once the connectors have been read.
  const connectors = useReading('connectors')
  return (
    <Button disabled={!connectors} onClick={() => focusBrowserResearchSettings(status)}>
      Browser settings
    </Button>
  )
}

function focusBrowserResearchSettings({ providerId }: Partial<LinkedInReadiness> = {}) {
  const id = `browser-research-${providerId ?? 'anthropic'}`
  const toggle = document.getElementById(id)
  if (!toggle) {
    const place = providerId === 'openai' ? 'openai-connectors' : 'connector-setup'
    return void BridgeClient.openExternal(place)
  }
  const section = toggle.closest('details')
  if (section) section.open = true
  leadToSetting('settings-connectors', id)
  toggle.focus({ preventScroll: true })
}
