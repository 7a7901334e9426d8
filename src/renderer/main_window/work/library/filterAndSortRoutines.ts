/*
 * Narrows the library to the entries that pass the search words, the category and the filter
 * together, then sorts them. Each order yields one number per entry, and entries with equal
 * numbers fall back on title and then id, so their order doesn't depend on how they came in.
 */
import { occurrenceTime } from '../../../../shared/routines/buildRoutineIssues.ts'
import { routineCategory } from '../../shell/routines/routineLabels.ts'
import { type RoutineLibraryEntry, routineNeedsRecovery } from './libraryEntries.ts'

export type RoutineFilter = 'all' | 'enabled' | 'paused' | 'attention'
export type RoutineOrder = 'last' | 'next' | 'name'

interface Choice {
  text: string
  filter: RoutineFilter
  /** `all`, or one of their names. */
  category: string
  order: RoutineOrder
}

export function filterAndSortRoutines(
  entries: readonly RoutineLibraryEntry[],
  { text, filter, category, order }: Choice,
) {
  // Blank text leaves no words, and every() then lets all entries pass. Words may match in any
  // order and inside longer ones.
  const words = text.toLocaleLowerCase().split(/\s+/).filter(Boolean)
  return entries
    .filter((entry) => {
      const { definition, preference } = entry
      const own = routineCategory(definition)
      const searched = `${definition.title} ${definition.summary} ${own}`.toLocaleLowerCase()
      return (
        words.every((word) => searched.includes(word)) &&
        (category === 'all' || category === own) &&
        (filter === 'all' ||
          (filter === 'attention'
            ? routineNeedsRecovery(entry)
            : preference.enabled === (filter === 'enabled')))
      )
    })
    .sort((a, b) => sortKeys[order](a) - sortKeys[order](b) || compareNames(a, b))
}

/**
 * Smaller comes first. Number.MAX_VALUE puts entries without a date last, and two of them still
 * subtract to 0, where Infinity would give NaN.
 */
const sortKeys: Record<RoutineOrder, (entry: RoutineLibraryEntry) => number> = {
  next: ({ preference, nextOccurrence }) =>
    preference.enabled && nextOccurrence ? Date.parse(nextOccurrence) : Number.MAX_VALUE,
  // Negated, so that the latest run comes first.
  last: ({ lastOccurrence }) =>
    lastOccurrence ? -Date.parse(occurrenceTime(lastOccurrence)) : Number.MAX_VALUE,
  name: () => 0,
}

function compareNames(
  { definition: a }: RoutineLibraryEntry,
  { definition: b }: RoutineLibraryEntry,
) {
  return a.title.localeCompare(b.title) || a.id.localeCompare(b.id)
}
