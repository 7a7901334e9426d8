/*
 * Defines the saved views and decides which of them hold a document. The lifecycle comes first: an
 * archived document belongs to the archive alone, and one that is neither archived nor active to
 * no view. An active one is then placed by its record role, and a person also by the date of the
 * last touch.
 */
import { memoryLifecycle, memoryRecordRole } from '../../../../shared/memory/documentRoles.ts'
import type { MemorySummary } from '../../../../shared/memory/memoryDocument.ts'

/** Lists over the whole memory; `savedViewsOf` says which of them hold a document. */
export const SavedMemoryViews = [
  {
    id: 'commitments',
    label: 'Open commitments',
    description: 'Promises, follow-ups, and obligations with an active owner.',
  },
  {
    id: 'relationship-freshness',
    label: 'Relationship freshness',
    description: 'People missing a recent touchpoint or freshness marker.',
  },
  {
    id: 'decisions',
    label: 'Decision record',
    description: 'Settled choices and canonical owners of decision evidence.',
  },
  {
    id: 'references',
    label: 'References and sources',
    description: 'Durable source material kept separate from live work.',
  },
  {
    id: 'planning',
    label: 'Planning periods',
    description: 'Weekly, monthly, quarterly, and recurring planning records.',
  },
  {
    id: 'archive',
    label: 'Archive',
    description: 'Inactive canonical records, distinct from recoverable trash.',
  },
] as const

/**
 * Ninety days in milliseconds, to be compared with differences between timestamps.
 */
const freshFor = 90 * 24 * 60 * 60 * 1000
/**
 * Written in lower case, because the status is lowered before it is looked up here.
 */
const closedCommitments = ['completed', 'complete', 'cancelled', 'canceled', 'closed']

export function savedViewLabel(viewId: string) {
  return SavedMemoryViews.find(({ id }) => id === viewId)?.label ?? 'saved'
}

/** Whether the document belongs to the saved view; an unknown view holds nothing. */
export function matchesSavedView(document: MemorySummary, viewId: string, now?: number) {
  return savedViewsOf(document, now).includes(viewId)
}

export function savedViewsOf(document: MemorySummary, now = Date.now()): string[] {
  const lifecycle = memoryLifecycle(document)
  if (lifecycle === 'archived') return ['archive']
  if (lifecycle !== 'active') return []
  // A summary's preview has no headings, so a commitment shows itself by its fields alone.
  const { path, frontmatter, preview } = document
  const role = memoryRecordRole({ path, frontmatter, markdown: preview })
  const views = []
  // This doesn't depend on the role, so a person can be in this view and in one of a role besides.
  if (needsTouch(document, now)) views.push('relationship-freshness')
  if (role === 'commitment' && isOpenCommitment(document)) views.push('commitments')
  if (role === 'decision') views.push('decisions')
  if (role === 'reference') views.push('references')
  if (role === 'planning') views.push('planning')
  return views
}

function isOpenCommitment({ frontmatter }: MemorySummary) {
  // The commitment's own status wins: with `commitmentStatus: closed` and `status: active` it is
  // closed. Without a status, or with one that isn't text, it counts as open.
  const status = frontmatter.commitmentStatus ?? frontmatter.status
  return typeof status !== 'string' || !closedCommitments.includes(status.toLowerCase())
}

function needsTouch({ kind, frontmatter }: MemorySummary, now: number) {
  if (kind !== 'person') return false
  const touched = frontmatter.last_touched ?? frontmatter.lastTouched
  const time = typeof touched === 'string' ? Date.parse(touched) : Number.NaN
  // A date that is missing or can't be read gives NaN and asks for a touch. Exactly ninety days is
  // still fresh, and so is a date in the future, since the difference is negative.
  return Number.isNaN(time) || now - time > freshFor
}
