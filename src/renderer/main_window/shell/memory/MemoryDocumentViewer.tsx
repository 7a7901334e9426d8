import { MarkdownView } from '../reader/MarkdownView.tsx'
import styles from './MemoryDocumentViewer.module.css'
import { MemoryEditor } from './MemoryEditor.tsx'

interface Props {
  markdown: string
  editing?: boolean
  onChange?: (markdown: string) => void
  /** Without it, links to other documents are shown as text. */
  onWikilink?: (target: string) => void
}

/** The body of a document, to be read or edited. */
export function MemoryDocumentViewer({ markdown, editing = false, onChange, onWikilink }: Props) {
  if (editing) return <MemoryEditor value={markdown} onChange={onChange} />
  if (!markdown.trim()) return <p className={styles.empty}>This file is empty.</p>
  return <MarkdownView markdown={markdown} onWikilink={onWikilink} />
}
