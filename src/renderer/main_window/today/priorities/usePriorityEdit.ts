import { create } from 'zustand'
import type { Priority } from '../../../../shared/records/workingPicture.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'

export interface PriorityEdit {
  /** Of the picture that the user began with: what has changed since must not be overwritten. */
  revision: string
  /** Only the new one is shown. */
  isAdding: boolean
  priorities: Priority[]
}

/** Outlives the page: the user may look something up before saving. */
const useEdit = create<{ workspace?: string; edit: PriorityEdit | null }>()(() => ({ edit: null }))

/** What the user is writing into the priorities of the open workspace; null while nothing. */
export function usePriorityEdit() {
  const workspace = useAppStore(({ manifest }) => manifest?.workspaceId)
  const edit = useEdit((state) => (state.workspace === workspace ? state.edit : null))
  return [edit, (next: PriorityEdit | null) => useEdit.setState({ workspace, edit: next })] as const
}
