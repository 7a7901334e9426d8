/*
 * Gives the buttons for arranging the dashboard and passes each press to the editor, which holds
 * all the state. Adding a panel is the exception: the owner handles it through onAddPanel.
 */
import { Ellipsis, Plus, Undo2 } from 'lucide-react'
import { Button } from '../../shell/elements/Button.tsx'
import { HeadButton } from '../../shell/elements/HeadButton.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { Menu } from '../../shell/elements/Menu.tsx'
import type { DashboardEditor } from './DashboardEditor.ts'
import styles from './TodayDashboard.module.css'

interface Props {
  editor: DashboardEditor
  onAddPanel: () => void
}

/** Stands in the page's head while the user arranges the dashboard. */
export function CustomizationToolbar({ editor, onAddPanel }: Props) {
  // This subscribes to the editor's store. "Undo" is also enabled by a hold, since undo() then
  // cancels the move even with no earlier step. "Done" stays enabled during a save, because
  // finish() itself waits for the write; it is disabled only while finishing.
  const { earlier, hold, isSaving, isFinishing } = editor.use()
  return (
    <div
      role="toolbar"
      aria-label="Dashboard customization"
      aria-busy={isSaving || isFinishing}
      className={styles.toolbar}
    >
      <HeadButton label="Add panel" icon={<Plus size={16} aria-hidden />} onClick={onAddPanel} />
      <HeadButton
        label="Undo"
        icon={<Undo2 size={16} aria-hidden />}
        disabled={earlier.length === 0 && !hold}
        onClick={() => editor.undo()}
      />
      <Menu
        label="More dashboard actions"
        align="end"
        items={[{ label: 'Reset layout', onChoose: () => editor.reset() }]}
        renderButton={(button) => (
          <IconButton {...button} label="More dashboard actions" icon={<Ellipsis size={18} />} />
        )}
      />
      <Button kind="primary" disabled={isFinishing} onClick={() => editor.finish()}>
        {isFinishing ? 'Saving…' : 'Done'}
      </Button>
    </div>
  )
}
