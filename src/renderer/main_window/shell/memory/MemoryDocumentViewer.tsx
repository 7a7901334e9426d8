import { loadLate } from '../elements/loadLate.tsx'
import { MarkdownView } from '../reader/MarkdownView.tsx'
import styles from './MemoryDocumentViewer.module.css'

interface Props {
  markdown: string
  editing?: boolean
  onChange?: (markdown: string) => void
  /** Without it, links to other documents are shown as text. */
  onWikilink?: (target: string) => void
}

/** It weighs half as much as the rest of the window, and most documents are only read. */
export const MemoryEditor = loadLate(async () => (await import('./MemoryEditor.tsx')).MemoryEditor)

/** The body of a document, to be read or edited. */
export function MemoryDocumentViewer({ markdown, editing = false, onChange, onWikilink }: Props) {
  if (editing) return <MemoryEditor value={markdown} onChange={onChange} />
  if (!markdown.trim()) return <p className={styles.empty}>This file is empty.</p>
  return <MarkdownView markdown={markdown} onWikilink={onWikilink} />
}
