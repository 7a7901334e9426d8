import { compareTexts } from '../compareTexts.ts'
import { ProductError } from '../errors/ProductError.ts'
import type { ImportCandidateQuery, ImportScope } from '../records/conversationImports.ts'
import type { SourceCandidate, SourceCandidatePage } from './importProtocol.ts'

const recentMs = 90 * 24 * 60 * 60 * 1000

/** In what sources differ when they list their conversations. */
interface CandidatePaging {
  /** The texts in which a search may find a candidate. */
  searchedTexts(candidate: SourceCandidate): string[]
  /** Orders candidates of the same time. */
  compare(a: SourceCandidate, b: SourceCandidate): number
  writeCursor(offset: number): string
  readCursor(cursor: string): string
  /** What is said of a cursor that none of our pages had. */
  refusal: string
}

const catalogPaging: CandidatePaging = {
  searchedTexts: ({ title }) => [title],
  compare: (a, b) => compareTexts(a.externalConversationId, b.externalConversationId),
  writeCursor: String,
  readCursor: (cursor) => cursor,
  refusal: 'Invalid conversation page.',
}

/** For programs whose sessions are found by their project, too. */
export const sessionPaging: CandidatePaging = {
  searchedTexts: ({ title, sourceWorkspaceLabel }) => [title, sourceWorkspaceLabel],
  compare: (a, b) => a.title.localeCompare(b.title),
  // Of digits, Base64 is the same as its form for addresses.
  writeCursor: (offset) => btoa(String(offset)).replace(/=+$/, ''),
  readCursor: atob,
  refusal: 'Invalid conversation import cursor',
}

/** One page of the candidates that a query asks for, the latest first. */
export function pageImportCandidates(
  candidates: readonly SourceCandidate[],
  query: ImportCandidateQuery,
  paging = catalogPaging,
): SourceCandidatePage {
  const offset = readOffset(query.cursor, paging)
  const text = query.text.trim().toLowerCase()
  const isInScope = scopeFilters[query.scope]
  const recentSince = Date.now() - recentMs
  const matches = candidates
    .filter(
      (candidate) =>
        (!query.containerId || candidate.containerId === query.containerId) &&
        isInScope(candidate, Date.parse(candidate.lastActivityAt) >= recentSince) &&
        paging.searchedTexts(candidate).some((searched) => searched.toLowerCase().includes(text)),
    )
    .sort(
      (a, b) => Date.parse(b.lastActivityAt) - Date.parse(a.lastActivityAt) || paging.compare(a, b),
    )
  const end = offset + query.limit
  return {
    items: matches.slice(offset, end),
    total: matches.length,
    nextCursor: end < matches.length ? paging.writeCursor(end) : null,
  }
}

const scopeFilters: Record<
  ImportScope,
  (candidate: SourceCandidate, isRecent: boolean) => boolean
> = {
  all: () => true,
  archived: ({ archived }) => archived,
  recent: ({ archived }, isRecent) => !archived && isRecent,
  older: ({ archived }, isRecent) => !archived && !isRecent,
}

function readOffset(cursor: string | null, paging: CandidatePaging) {
  if (!cursor) return 0
  try {
    const text = paging.readCursor(cursor)
    const offset = Number(text)
    if (/^\d+$/.test(text) && Number.isSafeInteger(offset)) return offset
  } catch {
    // Said below, as of any other text that is no cursor.
  }
  throw new ProductError('validation-failed', paging.refusal)
}
