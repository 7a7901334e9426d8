import { useEffect, useState } from 'react'
import { Notice } from '../elements/Notice.tsx'
import { RenderBoundary } from '../elements/RenderBoundary.tsx'
import type { MemoryDetailDrawer } from '../memory/MemoryDetailDrawer.tsx'
import { TrashedNotice } from '../memory/TrashedNotice.tsx'
import { useAppStore } from '../state/AppStore.ts'
import styles from './SelectedMemory.module.css'

/** The opened document, beside whichever page is shown, or the way back to one just put away. */
export function SelectedMemory() {
  return (
    <>
      <SelectedDrawer />
      <TrashedNotice />
    </>
  )
}

function SelectedDrawer() {
  const documentId = useAppStore((store) => store.selectedId)
  const Drawer = useDrawer()
  if (!documentId || !Drawer) return null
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
      <Drawer documentId={documentId} />
    </RenderBoundary>
  )
}

/**
 * Reading and editing a document takes a good part of the window's code. The start does without it,
 * and nobody waits for it: it comes as soon as the window has nothing else to do.
 */
function useDrawer() {
  const [drawer, setDrawer] = useState<typeof MemoryDetailDrawer | null>(null)
  useEffect(() => {
    const load = async () => {
      const { MemoryDetailDrawer } = await import('../memory/MemoryDetailDrawer.tsx')
      setDrawer(() => MemoryDetailDrawer)
    }
    const idle = requestIdleCallback(load, { timeout: 1000 })
    return () => cancelIdleCallback(idle)
  }, [])
  return drawer
}
