import { textList } from '../../shared/memory/classifyMemoryDocument.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { classifyArtifactRole, memoryLifecycle } from '../../shared/memory/documentRoles.ts'
import {
  type MemoryDocument,
  type MemorySearchQuery,
  type MemorySearchRequest,
  type MemorySearchResult,
  memorySearchQuerySchema,
} from '../../shared/memory/memoryDocument.ts'
import type { MemoryIndex } from './MemoryIndex.ts'
import { insertRanked, memoryRankScore, memoryTimestamp, type Ranked } from './rankMemory.ts'

/** Finds the documents that answer a query, best first. Sources are no memory and never found. */
export function searchMemory(index: MemoryIndex, request: MemorySearchRequest) {
  const query = memorySearchQuerySchema.parse(request)
  const text = query.text.trim()
  if (query.sort === 'suggested' || (query.sort === 'recent' && !text))
    return suggestMemory(index, query)

  const hits = text
    ? index.search(text)
    : index.documents.all().map((document) => ({ document, score: 1, fields: [] }))
  const results: MemorySearchResult[] = []
  for (const { document, score, fields } of hits) {
    if (!matchesSearchFilter(document, query)) continue
    results.push(searchResult(document, score, fields))
    if (query.sort !== 'recent' && results.length === query.limit) break
  }
  if (query.sort === 'recent') results.sort(byNewest)
  return results.slice(0, query.limit)
}

/** What the user may want to open now: close to the context, recent or still under way. */
function suggestMemory(index: MemoryIndex, query: MemorySearchQuery) {
  const ranks = new Map<MemoryDocument, { rank: number; fields: string[] }>()
  for (const { document, fields } of index.search(query.contextText ?? ''))
    ranks.set(document, { rank: ranks.size, fields })
  const excluded = new Set(query.excludeIds)
  const now = Date.now()
  const ranked: Ranked[] = []
  for (const document of index.documents.all()) {
    const hit = ranks.get(document)
    if (!hit && memoryLifecycle(document) !== 'active') continue
    if (excluded.has(document.id) || !matchesSearchFilter(document, query)) continue
    const score = memoryRankScore(document, hit?.rank, query.sort === 'recent', now)
    const timestamp = memoryTimestamp(document)
    insertRanked(ranked, { document, fields: hit?.fields ?? [], score, timestamp }, query.limit)
  }
  return ranked.map(({ document, score, fields }) => searchResult(document, score, fields))
}

function searchResult(
  { id, path, title, kind, updatedAt, createdAt, markdown }: MemoryDocument,
  score: number,
  matchedFields: string[],
): MemorySearchResult {
  const preview = searchPreview(markdown)
  return {
    id,
    path,
    title,
    kind,
    updatedAt: updatedAt ?? createdAt ?? null,
    score,
    preview,
    matchedFields,
  }
}

function matchesSearchFilter(
  { path, kind, frontmatter }: MemoryDocument,
  query: MemorySearchQuery,
) {
  const { kinds, statuses, tags, personIds, projectIds, dateFrom, dateTo } = query
  const { status, date } = frontmatter
  if (kinds.length && !kinds.includes(kind)) return false
  if (statuses.length && !statuses.some((wanted) => wanted === status)) return false
  if (!holdsAll(frontmatter.tags, tags)) return false
  if (!holdsAll(frontmatter.people, personIds)) return false
  if (!holdsAll(frontmatter.projects, projectIds)) return false
  if (typeof date === 'string' && ((dateFrom && date < dateFrom) || (dateTo && date > dateTo)))
    return false
  return classifyArtifactRole(path, frontmatter) !== 'source'
}

function holdsAll(field: unknown, wanted: string[]) {
  if (!wanted.length) return true
  const present = new Set(textList(field))
  return wanted.every((value) => present.has(value))
}

function searchPreview(markdown: string) {
  // A search makes many previews while the user types, and few texts begin with so many signs and
  // blanks that more of them must be looked at.
  const words = plainWords(markdown.slice(0, 400))
  return cutText(words.length > 240 ? words : plainWords(markdown.slice(0, 4000)), 240)
}

function plainWords(markdown: string) {
  return markdown.replace(/[#>*_`[\]\s]+/g, ' ').trim()
}

function byNewest(a: MemorySearchResult, b: MemorySearchResult) {
  const timeOf = ({ updatedAt }: MemorySearchResult) => (updatedAt ? Date.parse(updatedAt) : -1)
  return timeOf(b) - timeOf(a) || a.id.localeCompare(b.id)
}
