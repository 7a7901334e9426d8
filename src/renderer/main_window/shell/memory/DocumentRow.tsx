/*
 * Draws one memory document as a clickable row that marks itself as current while the store's
 * selected id is its own, and shows a draft pill in place of the caller's facts while unsaved text
 * exists for it.
 */
import type { ReactNode } from 'react'
import type { MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { StatusPill } from '../elements/StatusPill.tsx'
import { useAppStore } from '../state/AppStore.ts'
import { MemoryRow } from './MemoryRow.tsx'
import { useHasMemoryDraft } from './memoryDrafts.ts'

interface Props {
  document: MemorySummary
  detail: string
  children: ReactNode
}

/**
 * The list pages pass this to VirtualList as rowHeight, so it has to change together with the
 * drawn height of a row.
 */
export const documentRowHeight = 60

/** One document of a list. Choosing it opens it beside the list. */
export function DocumentRow({ document: { id, kind, title }, detail, children }: Props) {
  const isSelected = useAppStore(({ selectedId }) => selectedId === id)
  const hasDraft = useHasMemoryDraft(id)
  return (
    <MemoryRow
      kind={kind}
      title={title}
      facts={hasDraft ? <StatusPill tone="accent">Unsaved draft</StatusPill> : children}
      preview={detail}
      aria-current={isSelected || undefined}
      onClick={() => useAppStore.getState().select(id)}
    />
  )
}
