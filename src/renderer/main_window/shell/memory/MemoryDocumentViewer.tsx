import { lazy, Suspense } from 'react'
import { LoadingPanel } from '../elements/LoadingPanel.tsx'
import { MarkdownView } from './MarkdownView.tsx'
import styles from './MemoryDocumentViewer.module.css'

// Most documents are only read, so the editor's code waits for the first edit.
const MemoryEditor = lazy(async () => {
  const { MemoryEditor } = await import('./MemoryEditor.tsx')
  return { default: MemoryEditor }
})

interface Props {
  markdown: string
  editing?: boolean
  onChange?: (markdown: string) => void
  /** Without it, links to other documents are shown as text. */
  onWikilink?: (target: string) => void
}

/** The body of a document, to be read or edited. */
export function MemoryDocumentViewer({ markdown, editing = false, onChange, onWikilink }: Props) {
  if (editing) {
    return (
      <Suspense fallback={<LoadingPanel>Opening the editor…</LoadingPanel>}>
        <MemoryEditor value={markdown} onChange={onChange} />
      </Suspense>
    )
  }
  if (!markdown.trim()) return <p className={styles.empty}>This file is empty.</p>
  return <MarkdownView markdown={markdown} onWikilink={onWikilink} />
}
