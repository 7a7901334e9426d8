/*
 * Answers search requests from the index in one of two ways. With text, the word search supplies
 * hits, which are put in order, filtered and cut at the limit. Suggestions, and recent documents
 * without a text, instead go through all indexed documents and are ranked by score. Both ways
 * share the same filter and the same result shape.
 */
import { textList } from '../../shared/memory/classifyMemoryDocument.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { isSourceNote, memoryLifecycle } from '../../shared/memory/documentRoles.ts'
import {
  type IndexedDocument,
  type MemorySearchQuery,
  type MemorySearchRequest,
  type MemorySearchResult,
  memorySearchQuerySchema,
} from '../../shared/memory/memoryDocument.ts'
import type { MemoryIndex } from './MemoryIndex.ts'
import { insertRanked, memoryRankScore, memoryTimestamp, type Ranked } from './rankMemory.ts'
import { foldText } from './words.ts'

type Hit = Pick<Ranked, 'document' | 'score' | 'fields'>

/** Finds the documents that answer a query, best first. Sources are no memory and never found. */
export async function searchMemory(index: MemoryIndex, request: MemorySearchRequest) {
  const query = memorySearchQuerySchema.parse(request)
  const text = query.text.trim()
  if (query.sort === 'suggested' || (query.sort === 'recent' && !text))
    return suggestMemory(index, query)

  const hits = text
    ? await index.words.search(text)
    : index.documents.all().map((document) => ({ document, score: 1, fields: [] }))
  // Ordering comes before filtering and cutting, so the limit keeps the best of the hits that
  // pass, not whatever passes among the first few.
  const ordered = query.sort === 'recent' ? newestFirst(hits) : text ? namedFirst(hits, text) : hits
  const found: Hit[] = []
  for (const hit of ordered) {
    if (matchesSearchFilter(hit.document, query)) found.push(hit)
    if (found.length === query.limit) break
  }
  return found.map(searchResult)
}

/** What the user may want to open now: close to the context, recent or still under way. */
async function suggestMemory(index: MemoryIndex, query: MemorySearchQuery) {
  const ranks = new Map<IndexedDocument, { rank: number; fields: string[] }>()
  const context = query.contextText?.trim()
  const hits = context ? await index.words.search(context) : []
  // The rank is the map's size before the entry is added, so the first hit gets 0, the second 1
  // and so on.
  for (const { document, fields } of hits) ranks.set(document, { rank: ranks.size, fields })
  const excluded = new Set(query.excludeIds)
  // One moment serves for all documents, so that their scores can be compared.
  const now = Date.now()
  const ranked: Ranked[] = []
  for (const document of index.documents.all()) {
    const hit = ranks.get(document)
    // Without a match to the context only active documents are suggested. A match lets the others
    // in as well.
    if (!hit && memoryLifecycle(document) !== 'active') continue
    if (excluded.has(document.id) || !matchesSearchFilter(document, query)) continue
    const score = memoryRankScore(document, hit?.rank, query.sort === 'recent', now)
    const timestamp = memoryTimestamp(document)
    insertRanked(ranked, { document, fields: hit?.fields ?? [], score, timestamp }, query.limit)
  }
  return ranked.map(searchResult)
}

function searchResult({ document, score, fields }: Hit): MemorySearchResult {
  const { id, path, title, kind, updatedAt, createdAt, preview } = document
  return {
    id,
    path,
    title,
    kind,
    updatedAt: updatedAt ?? createdAt ?? null,
    score,
    preview: cutText(preview, 240),
    matchedFields: fields,
  }
}

/**
 * Empty lists set no condition. A document needs just one of the wanted kinds and statuses, but
 * all of the wanted tags, people and projects.
 */
function matchesSearchFilter(document: IndexedDocument, query: MemorySearchQuery) {
  const { kind, frontmatter } = document
  const { kinds, statuses, tags, personIds, projectIds, dateFrom, dateTo } = query
  const { status, date } = frontmatter
  if (kinds.length && !kinds.includes(kind)) return false
  if (statuses.length && !statuses.some((wanted) => wanted === status)) return false
  if (!holdsAll(frontmatter.tags, tags)) return false
  if (!holdsAll(frontmatter.people, personIds)) return false
  if (!holdsAll(frontmatter.projects, projectIds)) return false
  // Dates are compared as strings, which works for year-first dates: "2024-05-10" sorts before
  // "2024-06-01". A document whose date is missing or no string passes any range.
  if (typeof date === 'string' && ((dateFrom && date < dateFrom) || (dateTo && date > dateTo)))
    return false
  return !isSourceNote(document)
}

function holdsAll(field: unknown, wanted: string[]) {
  if (!wanted.length) return true
  const present = new Set(textList(field))
  return wanted.every((value) => present.has(value))
}

/**
 * Whoever types the beginning of a title mostly wants that document, however often others name it.
 * Of several, the one whose title is most nearly complete comes first.
 */
function namedFirst(hits: Iterable<Hit>, text: string) {
  // Titles and the text are folded alike, so that the comparison does not depend on how either was
  // typed.
  const wanted = foldText(text)
  const named: Hit[] = []
  const others: Hit[] = []
  for (const hit of hits)
    if (foldText(hit.document.title).startsWith(wanted)) named.push(hit)
    else others.push(hit)
  // For "mara", a title of 14 characters comes before one of 22. The sort is stable, so titles of
  // equal length keep the order of the hits.
  named.sort((a, b) => a.document.title.length - b.document.title.length)
  return [...named, ...others]
}

/** Hits without a time come last. */
function newestFirst(hits: Iterable<Hit>) {
  const timed = Array.from(hits, (hit) => {
    const { updatedAt, createdAt } = hit.document
    // A missing or unreadable time parses to NaN, which would break the sort. The lowest safe
    // integer stands in for it, and between two such hits the difference is 0, so the id decides.
    return { hit, time: Date.parse(updatedAt ?? createdAt ?? '') || Number.MIN_SAFE_INTEGER }
  })
  timed.sort((a, b) => b.time - a.time || a.hit.document.id.localeCompare(b.hit.document.id))
  return timed.map(({ hit }) => hit)
}
