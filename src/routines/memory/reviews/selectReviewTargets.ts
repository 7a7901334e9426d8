/*
 * Ranks the reviewable documents and cuts a window of at most `maximumTargets` from them,
 * beginning at the cursor and wrapping round at the end. The rank depends on the routine, and the
 * path settles ties, so the same documents give the same order.
 */
import { isReviewable } from '../../../shared/health/isReviewable.ts'
import type { Frontmatter, IndexedDocument } from '../../../shared/memory/memoryDocument.ts'
import type { RoutineDefinition } from '../../../shared/records/routines.ts'

interface Selection {
  documents: IndexedDocument[]
  /** Where the next review begins, so that each document has its turn. */
  nextCursor: number
}

/** The documents for one review: the most important first, going on where the last one has ended. */
export function selectReviewTargets(
  documents: IndexedDocument[],
  { id, budgets }: Pick<RoutineDefinition, 'id' | 'budgets'>,
  cursor: number,
  today: string,
): Selection {
  const rank = (document: IndexedDocument) =>
    id === 'memory-reconcile-weekly'
      ? weeklyRank(document.frontmatter, today)
      : monthlyRank(document)
  const ranked = documents
    .filter(isReviewable)
    .map((document) => ({ document, rank: rank(document) }))
    .sort((a, b) => a.rank - b.rank || collator.compare(a.document.path, b.document.path))
    .map(({ document }) => document)
  if (!ranked.length) return { documents: [], nextCursor: 0 }
  // The remainder keeps the start inside a list that has become shorter. With 10 documents, a
  // maximum of 4 and cursor 8, positions 8, 9, 0 and 1 are taken and the next cursor is 2.
  const start = cursor % ranked.length
  const count = Math.min(budgets.maximumTargets, ranked.length)
  return {
    documents: [...ranked.slice(start), ...ranked.slice(0, start)].slice(0, count),
    nextCursor: (start + count) % ranked.length,
  }
}

const collator = new Intl.Collator()

function weeklyRank({ due, owed, role }: Frontmatter, today: string) {
  // Dates of this form sort as text. Missing or otherwise written ones fail the pattern, and what
  // is due today is not overdue yet.
  const date = String(due ?? owed)
  if (/^\d{4}-\d\d-\d\d$/.test(date) && date < today) return 0
  const named = String(role).toLowerCase()
  return named === 'commitment' ? 1 : named === 'decision' ? 2 : 3
}

function monthlyRank({ kind }: IndexedDocument) {
  return kind === 'project' ? 0 : kind === 'note' ? 1 : 2
}
