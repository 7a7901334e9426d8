/*
 * Lays out the settings sections in titled groups and hands the section named in the page's query
 * to `leadToSetting`. It holds the one policy state that the local work and memory sections share,
 * and gives the version of that policy to the notice about foreign permissions. The sections
 * otherwise take care of their own data and saving.
 */
import { type ReactNode, useEffect } from 'react'
import { useSearchParams } from 'react-router'
import { AiSettingsSection } from '../ai/settings/AiSettingsSection.tsx'
import { ConnectorsSection } from '../connectors/ConnectorsSection.tsx'
import { PageFrame } from '../elements/PageFrame.tsx'
import { AboutLegalSection } from '../service/legal/AboutLegalSection.tsx'
import { SetupHistorySection } from '../setup/SetupHistorySection.tsx'
import { useAppStore } from '../state/AppStore.ts'
import type { AppearanceControls } from '../state/appearance.ts'
import { AppearanceSection } from './AppearanceSection.tsx'
import { BackgroundOperationSection } from './BackgroundOperationSection.tsx'
import { BackupSettings } from './BackupSettings.tsx'
import { CommunicationSettingsSection } from './CommunicationSettingsSection.tsx'
import { ConversationHistorySection } from './ConversationHistorySection.tsx'
import { DiagnosticsSettingsSection } from './DiagnosticsSettingsSection.tsx'
import { ForeignRightsNotice } from './ForeignRightsNotice.tsx'
import { IdentitySection } from './IdentitySection.tsx'
import { LocalWorkSection } from './LocalWorkSection.tsx'
import { leadToSetting } from './leadToSetting.ts'
import { MemorySection } from './MemorySection.tsx'
import styles from './SettingsPage.module.css'
import { SystemSection } from './SystemSection.tsx'
import { TasksSection } from './TasksSection.tsx'
import { TimezoneSettingsControl } from './TimezoneSettingsControl.tsx'
import { usePolicySettings } from './usePolicySettings.ts'

/**
 * The props are the appearance controls themselves, passed on whole to the appearance section.
 */
export function SettingsPage(appearance: AppearanceControls) {
  // Serves as `key` for the communication and AI sections: when the workspace changes, React
  // discards them and mounts new ones, so nothing typed or held in their state is carried over to
  // the next workspace.
  const workspacePath = useAppStore((state) => state.workspacePath)
  // Called once here and not in each section, so that both work on the same policy. A save started
  // in one therefore disables the controls of the other, and a failure shows in both.
  const policySettings = usePolicySettings()
  const [query] = useSearchParams()
  useLinkedSection(query)

  return (
    <PageFrame title="Settings" className={styles.page}>
      <Group title="Account & identity">
        <CommunicationSettingsSection key={workspacePath} />
        <IdentitySection />
      </Group>
      <Group title="AI & tools">
        <ForeignRightsNotice revision={policySettings.policy?.version} />
        <AiSettingsSection key={workspacePath} routineId={query.get('routine')} />
        <ConnectorsSection />
        <LocalWorkSection settings={policySettings} />
      </Group>
      <Group title="Tasks & memory">
        <TasksSection />
        <MemorySection settings={policySettings} />
        <ConversationHistorySection />
      </Group>
      <Group title="Preferences & data">
        <AppearanceSection {...appearance} />
        <BackupSettings />
      </Group>
      <Group title="System & support">
        <BackgroundOperationSection />
        <TimezoneSettingsControl />
        <SystemSection />
        <SetupHistorySection />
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

/** Opens the section that the link to this page names. The AI section itself finds a routine. */
function useLinkedSection(query: URLSearchParams) {
  useEffect(() => {
    // A link with `routine` ends here, even when it names a section too.
    if (query.has('routine')) return
    // `?section=tasks` becomes `settings-tasks`, so the names used in links must fit the sections'
    // anchors.
    const section = `settings-${query.get('section')}`
    // Names that begin with `linkedin` go by way of the connectors section: `linkedin-x` calls
    // `leadToSetting` with `settings-connectors` first and `settings-linkedin-x` second. The
    // result is returned to React as the effect's cleanup.
    return /^settings-linkedin/.test(section)
      ? leadToSetting('settings-connectors', section)
      : leadToSetting(section)
  }, [query])
}
