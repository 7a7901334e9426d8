import { LoadingPanel } from '../elements/LoadingPanel.tsx'
import { useAppStore } from '../state/AppStore.ts'

/** Stands in the place of documents that haven't been read. */
export function UnreadMemory() {
  // The shell says above what is wrong; an empty list would say that there is no memory.
  const hasFailed = useAppStore((store) => store.listFailure !== null)
  return hasFailed ? null : <LoadingPanel>Reading your memory…</LoadingPanel>
}
