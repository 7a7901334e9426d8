/*
 * Holds the health states of a memory document with their words and glyphs, and finds those that
 * apply to a given one. Three states come from frontmatter flags, one from the document's trust
 * and one from its lack of links. The state type is made of the keys of `MemoryHealthStates`, so a
 * state added there won't compile until it has a glyph and a condition too.
 */
import type { MemoryDocument, MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { readMemoryTrust } from '../../../../shared/memory/memoryTrust.ts'

/** What a document can declare about itself, in the order in which it is shown. */
export const MemoryHealthStates = {
  conflicted: {
    label: 'Conflicting memory',
    shortLabel: 'Conflict',
    description: 'This memory contains competing facts or edits.',
    resolution: 'Compare the sources and reconcile the conflicting claims.',
  },
  unresolved: {
    label: 'Unresolved',
    shortLabel: 'Unresolved',
    description: 'An open ambiguity or decision still needs resolution.',
    resolution: 'Resolve the open question and update the memory.',
  },
  stale: {
    label: 'Stale memory',
    shortLabel: 'Stale',
    description: 'This memory is marked as out of date.',
    resolution: 'Refresh it from a current source before relying on it.',
  },
  unverified: {
    label: 'Needs review',
    shortLabel: 'Review',
    description: 'This memory was singled out by the import or trust policy for review.',
    resolution: 'Accept it after review or have the agent corroborate it against a trusted source.',
  },
  orphaned: {
    label: 'Unlinked note',
    shortLabel: 'Unlinked',
    description: 'This Note has no explicit relationships to other memories.',
    resolution: 'Link it to the people, projects, or meetings it supports.',
  },
}
export type MemoryHealthState = keyof typeof MemoryHealthStates

/** Marks a state in lists and on the map. */
export const HealthStateGlyphs: Record<MemoryHealthState, string> = {
  conflicted: '×',
  unresolved: '…',
  stale: '↻',
  unverified: '?',
  orphaned: '○',
}

export function documentHealthStates(document: MemoryDocument | MemorySummary) {
  const { kind, links, frontmatter } = document
  // Only the boolean `true` sets a flag; a missing field or any text leaves it off.
  const states: Record<MemoryHealthState, boolean> = {
    conflicted: frontmatter.conflicted === true,
    unresolved: frontmatter.unresolved === true,
    stale: frontmatter.stale === true,
    unverified: readMemoryTrust(document)?.status === 'needs-review',
    orphaned: kind === 'note' && links.length === 0,
  }
  // The result follows the order in which the record above is written, so that must stay the same
  // as in `MemoryHealthStates`.
  return (Object.keys(states) as MemoryHealthState[]).filter((state) => states[state])
}
