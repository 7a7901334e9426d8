import { memoryLifecycle, memoryRecordRole } from '../../../../shared/memory/documentRoles.ts'
import type { MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { SavedMemoryViews } from '../root/AppRoutes.ts'

const freshFor = 90 * 24 * 60 * 60 * 1000
const closedCommitments = ['completed', 'complete', 'cancelled', 'canceled', 'closed']

export function savedViewLabel(viewId: string) {
  return SavedMemoryViews.find(({ id }) => id === viewId)?.label ?? 'saved'
}

/** Whether the document belongs to the saved view; an unknown view holds nothing. */
export function matchesSavedView(document: MemorySummary, viewId: string, now = Date.now()) {
  const lifecycle = memoryLifecycle(document)
  if (viewId === 'archive') return lifecycle === 'archived'
  if (lifecycle !== 'active') return false
  if (viewId === 'relationship-freshness') return needsTouch(document, now)
  // A summary's preview has no headings, so a commitment shows itself by its fields alone.
  const role = memoryRecordRole({ ...document, markdown: document.preview })
  if (viewId === 'commitments') return role === 'commitment' && isOpenCommitment(document)
  if (viewId === 'decisions') return role === 'decision'
  if (viewId === 'references') return role === 'reference'
  return viewId === 'planning' && role === 'planning'
}

function isOpenCommitment({ frontmatter }: MemorySummary) {
  const status = frontmatter.commitmentStatus ?? frontmatter.status
  return typeof status !== 'string' || !closedCommitments.includes(status.toLowerCase())
}

function needsTouch({ kind, frontmatter }: MemorySummary, now: number) {
  if (kind !== 'person') return false
  const touched = frontmatter.last_touched ?? frontmatter.lastTouched
  const time = typeof touched === 'string' ? Date.parse(touched) : Number.NaN
  return Number.isNaN(time) || now - time > freshFor
}
