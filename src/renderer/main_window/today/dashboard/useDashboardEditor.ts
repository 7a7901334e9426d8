/*
 * One editor lives as long as the component and is tied here to the stored dashboard, to saving
 * and to the undo key. Stored values flow into it through follow, and what it stores comes back
 * through take. Its draft, when there is one, is shown instead of the stored dashboard.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react'
import type { Dashboard } from '../../../../shared/records/dashboard.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'
import { DashboardEditor } from './DashboardEditor.ts'
import { useStoredDashboard } from './readDashboard.ts'

/** The dashboard of the workspace, and what the user does to it. */
export function useDashboardEditor() {
  const { value: stored = null, failure, refresh, take } = useStoredDashboard()
  // The initialiser runs for the first render only, so the editor and its draft survive later
  // ones.
  const [editor] = useState(
    () =>
      new DashboardEditor({
        save: BridgeClient.saveDashboard,
        reset: BridgeClient.resetDashboard,
        onStored: take,
        onLost: useAppStore.getState().setError,
      }),
  )
  // A layout effect, so the editor has the new value before the browser paints.
  useLayoutEffect(() => editor.follow(stored), [editor, stored])
  useEffect(() => {
    editor.open()
    return () => editor.close()
  }, [editor])
  useUndoKey(editor)
  const { draft } = editor.use()
  const dashboard: Dashboard | null = draft ?? stored
  return { editor, dashboard, failure, refresh }
}

function useUndoKey(editor: DashboardEditor) {
  const press = useEffectEvent((event: KeyboardEvent) => {
    const isUndo =
      (event.ctrlKey || event.metaKey) && !event.shiftKey && event.key.toLowerCase() === 'z'
    // Undo applies only while customizing, and not to a key that something else has already
    // handled.
    if (!isUndo || event.defaultPrevented || !editor.use.getState().isCustomizing) return
    const target = event.target as HTMLElement
    // In text fields the key keeps undoing the typing.
    if (target.isContentEditable || target.closest('input, textarea')) return
    event.preventDefault()
    editor.undo()
  })
  useEffect(() => {
    window.addEventListener('keydown', press)
    return () => window.removeEventListener('keydown', press)
  }, [])
}
