import { useState } from 'react'
import type { MemorySearchResult } from '../../../../shared/memory/memoryDocument.ts'
import type { ConversationSummary } from '../../../../shared/records/conversations.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useRestedSearch } from './useRestedSearch.ts'

export type SearchScope = 'all' | 'memory' | 'conversations'

export type SearchRow = { key: string; isOld: boolean } & (
  | { source: 'memory'; result: MemorySearchResult }
  | { source: 'conversations'; result: ConversationSummary }
)

/** Of each source, so that both are in sight. */
const firstRows = { all: 8, memory: 20, conversations: 20 }
const moreRows = 20
/** The most that one search finds in the memory; of conversations, half as many in each place. */
const searchLimit = 200

/**
 * What the user has written and discussed. The memory answers first; conversations stand below it,
 * so that what comes late moves nothing that is about to be opened.
 */
export function useSearch(query: string, scope: SearchScope) {
  const memory = useRestedSearch(query, findMemory)
  const conversations = useRestedSearch(query, findConversations)
  const sources = [
    { name: 'Memory', noun: 'memory', scope: 'memory', ...memory },
    { name: 'Conversations', noun: 'conversation', scope: 'conversations', ...conversations },
  ].filter((source) => scope === 'all' || scope === source.scope)

  const view = `${scope} ${query}`
  const [more, setMore] = useState({ view, rows: 0 })
  const addedRows = more.view === view ? more.rows : 0
  const shown = firstRows[scope] + addedRows

  const rows: SearchRow[] = []
  if (scope !== 'conversations')
    for (const result of memory.results.slice(0, shown))
      rows.push({ key: result.path, isOld: memory.isSearching, source: 'memory', result })
  if (scope !== 'memory')
    for (const result of conversations.results.slice(0, shown))
      rows.push({
        key: result.conversationId,
        isOld: conversations.isSearching,
        source: 'conversations',
        result,
      })

  return {
    /** Those of the last text stay until there are others. */
    rows,
    sources,
    isSearching: sources.some(({ isSearching }) => isSearching),
    hasMore: sources.some(({ results }) => results.length > shown),
    /** Those of which all that was found is in sight, though there is more. */
    cutSources: sources.filter(({ isCut, results }) => isCut && results.length <= shown),
    showMore: () => setMore({ view, rows: addedRows + moreRows }),
  }
}

async function findMemory(text: string) {
  // Best first: the newest of all documents that share a word with the text is rarely the one meant.
  const query = { text, limit: searchLimit, sort: 'relevance' } as const
  const results = await BridgeClient.searchMemory(query)
  return { results, isCut: results.length === searchLimit }
}

async function findConversations(text: string, signal: AbortSignal) {
  const find = (scope: 'active' | 'archived') =>
    BridgeClient.listConversations(
      { text, scope, limit: searchLimit / 2, prioritizePinned: false },
      signal,
    )
  const pages = await Promise.all([find('active'), find('archived')])
  return {
    results: pages
      .flatMap(({ items }) => items)
      .sort((a, b) => Date.parse(b.updatedAt) - Date.parse(a.updatedAt)),
    isCut: pages.some(({ nextCursor }) => nextCursor !== null),
  }
}
