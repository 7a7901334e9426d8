/*
 * Scores documents for suggestion and keeps the best of them in a short list. The score adds up
 * the place among text matches, recency, kind and status; the list is kept in order by score, then
 * by the newer timestamp, then by title and id, so the order of insertion does not matter.
 */
import { firstText } from '../../shared/memory/documentRoles.ts'
import type { IndexedDocument, MemoryKind } from '../../shared/memory/memoryDocument.ts'

export interface Ranked {
  document: IndexedDocument
  fields: string[]
  score: number
  timestamp: number
}

const day = 86_400_000
const kindPoints: Record<MemoryKind, number> = {
  project: 7,
  person: 6,
  meeting: 4,
  note: 2,
  instruction: 0,
  journal: 0,
}
const currentStatuses = ['active', 'current', 'open', 'in-progress', 'in progress']
const endedStatuses = ['closed', 'completed', 'cancelled', 'canceled', 'archived']

/** How much a document deserves to be suggested. Its rank is its place among the text's matches. */
export function memoryRankScore(
  document: IndexedDocument,
  rank: number | undefined,
  isOnlyRecency: boolean,
  now: number,
) {
  const recency = recencyPoints(memoryTimestamp(document), now)
  if (isOnlyRecency) return recency
  // Rank 0 gives 100, rank 10 gives 70, and from rank 27 on it stays at 20. Without a text match
  // the other points reach 25 at most.
  const text = rank === undefined ? 0 : Math.max(20, 100 - 3 * rank)
  return text + recency + kindPoints[document.kind] + statusPoints(document.frontmatter.status)
}

/** When the document last changed, in milliseconds; 0 when nothing tells. */
export function memoryTimestamp({ createdAt, updatedAt, frontmatter }: IndexedDocument) {
  const text = updatedAt ?? createdAt ?? firstText(frontmatter, ['updatedAt', 'updated', 'date'])
  // A text that is no date parses to NaN, which also becomes 0.
  return (text && Date.parse(text)) || 0
}

/** Keeps a list of the best, best first, that never gets longer than the limit. */
export function insertRanked(list: Ranked[], candidate: Ranked, limit: number) {
  const last = list.at(-1)
  // A full list whose last entry is better needs no search.
  if (last && list.length === limit && !outranks(candidate, last)) return
  const place = list.findIndex((entry) => outranks(candidate, entry))
  list.splice(place === -1 ? list.length : place, 0, candidate)
  if (list.length > limit) list.pop()
}

function outranks(a: Ranked, b: Ranked) {
  if (a.score !== b.score) return a.score > b.score
  if (a.timestamp !== b.timestamp) return a.timestamp > b.timestamp
  const order = a.document.title.localeCompare(b.document.title)
  return (order || a.document.id.localeCompare(b.document.id)) < 0
}

function recencyPoints(timestamp: number, now: number) {
  // An unknown time (0) counts as endlessly old and gets no points; one in the future counts as
  // age 0.
  const age = timestamp ? Math.max(0, now - timestamp) / day : Number.POSITIVE_INFINITY
  if (age <= 7) return 12
  if (age <= 30) return 8
  if (age <= 90) return 5
  return age <= 365 ? 2 : 0
}

function statusPoints(status: unknown) {
  const name = typeof status === 'string' ? status.toLowerCase() : ''
  if (currentStatuses.includes(name)) return 6
  return endedStatuses.includes(name) ? -8 : 0
}
