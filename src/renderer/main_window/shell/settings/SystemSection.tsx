import { Folder } from 'lucide-react'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import { useAppStore } from '../state/AppStore.ts'
import styles from './settings.module.css'

export function SystemSection() {
  const path = useAppStore((state) => state.workspacePath) ?? ''
  return (
    <SettingsSection title="System" summary="Workspace location" anchor="system">
      <h3 className={styles.heading}>Workspace</h3>
      <div className={styles.place}>
        <Folder size={18} strokeWidth={1.75} aria-hidden />
        <div>
          <strong>{path.split(/[\\/]/).findLast(Boolean)}</strong>
          <p className={styles.path}>{path}</p>
        </div>
      </div>
    </SettingsSection>
  )
}
