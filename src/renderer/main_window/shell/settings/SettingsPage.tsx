import { type ReactNode, useEffect } from 'react'
import { useSearchParams } from 'react-router'
import { PageFrame } from '../elements/PageFrame.tsx'
import { AboutLegalSection } from '../service/legal/AboutLegalSection.tsx'
import { useAppStore } from '../state/AppStore.ts'
import type { AppearanceControls } from '../state/appearance.ts'
import { AppearanceSection } from './AppearanceSection.tsx'
import { BackgroundOperationSection } from './BackgroundOperationSection.tsx'
import { BackupSettings } from './BackupSettings.tsx'
import { CommunicationSettingsSection } from './CommunicationSettingsSection.tsx'
import { ConversationHistorySection } from './ConversationHistorySection.tsx'
import { DiagnosticsSettingsSection } from './DiagnosticsSettingsSection.tsx'
import { IdentitySection } from './IdentitySection.tsx'
import { LocalWorkSection } from './LocalWorkSection.tsx'
import { MemorySection } from './MemorySection.tsx'
import styles from './SettingsPage.module.css'
import { SystemSection } from './SystemSection.tsx'
import { TimezoneSettingsControl } from './TimezoneSettingsControl.tsx'
import { usePolicySettings } from './usePolicySettings.ts'

export function SettingsPage(appearance: AppearanceControls) {
  const workspacePath = useAppStore((state) => state.workspacePath)
  const policySettings = usePolicySettings()
  useLinkedSection()

  return (
    <PageFrame title="Settings" className={styles.page}>
      <Group title="Account & identity">
        <CommunicationSettingsSection key={workspacePath} />
        <IdentitySection />
      </Group>
      <Group title="AI & tools">
        <LocalWorkSection settings={policySettings} />
      </Group>
      <Group title="Tasks & memory">
        <MemorySection />
      </Group>
      <Group title="Preferences & data">
        <AppearanceSection {...appearance} />
        <ConversationHistorySection />
        <BackupSettings />
      </Group>
      <Group title="System & support">
        <BackgroundOperationSection />
        <TimezoneSettingsControl />
        <SystemSection />
        <DiagnosticsSettingsSection />
        <AboutLegalSection />
      </Group>
    </PageFrame>
  )
}

function Group({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className={styles.group}>
      <h2>{title}</h2>
      <div>{children}</div>
    </section>
  )
}

/** Opens the section that the link to this page names, and leads the eye and the keyboard to it. */
function useLinkedSection() {
  const [query] = useSearchParams()
  useEffect(() => {
    let frame = requestAnimationFrame(() => {
      const section = document.getElementById(`settings-${query.get('section')}`)
      if (!section) return
      if (section instanceof HTMLDetailsElement) section.open = true
      // Some sections fill themselves only now, and the page is long enough after that.
      frame = requestAnimationFrame(() => {
        section.scrollIntoView({ block: 'start' })
        section.querySelector('summary')?.focus({ preventScroll: true })
      })
    })
    return () => cancelAnimationFrame(frame)
  }, [query])
}
