import { lazy, Suspense } from 'react'
import { Notice } from '../elements/Notice.tsx'
import { useAppStore } from './AppStore.ts'
import { RenderBoundary } from './RenderBoundary.tsx'
import styles from './SelectedMemory.module.css'

// Reading a document takes a good part of the window's code, and the start does without it.
const MemoryDetailDrawer = lazy(async () => {
  const { MemoryDetailDrawer } = await import('../memory/MemoryDetailDrawer.tsx')
  return { default: MemoryDetailDrawer }
})

/** The opened document, beside whichever page is shown. */
export function SelectedMemory() {
  const documentId = useAppStore((store) => store.selectedId)
  if (!documentId) return null
  return (
    <RenderBoundary
      subject={documentId}
      fallback={() => (
        <aside className={styles.failure}>
          <Notice
            tone="danger"
            title="This memory could not be shown."
            onClose={() => useAppStore.getState().select(null)}
          >
            Its file is safe in your workspace folder.
          </Notice>
        </aside>
      )}
    >
      <Suspense>
        <MemoryDetailDrawer documentId={documentId} />
      </Suspense>
    </RenderBoundary>
  )
}
