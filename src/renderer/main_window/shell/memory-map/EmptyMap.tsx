import { Download, Map as MapIcon } from 'lucide-react'
import { Button } from '../elements/Button.tsx'
import styles from './MemoryExplorer.module.css'

interface Props {
  /** There are some, but the filters let none through. */
  hasDocuments: boolean
  onImport: () => void
  onClearFilters: () => void
}

/** Stands over a chart on which there is nothing. */
export function EmptyMap({ hasDocuments, onImport, onClearFilters }: Props) {
  if (hasDocuments)
    return (
      <div className={styles.empty}>
        <h2>No matching memories</h2>
        <Button onClick={onClearFilters}>Clear filters</Button>
      </div>
    )
  return (
    <div className={styles.empty}>
      <MapIcon size={28} strokeWidth={1.5} aria-hidden />
      <h2>Your memory starts here</h2>
      <p>Bring in your notes to see people, projects, and ideas connect.</p>
      <Button kind="primary" icon={<Download size={16} aria-hidden />} onClick={onImport}>
        Import memory
      </Button>
    </div>
  )
}
