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
/** The most that one search finds in a source. */
const searchLimit = 200

/**
 * What the user has written and discussed. The memory answers first; conversations stand below it,
 * so that what comes late moves nothing that is about to be opened.
 */
export function useSearch(query: string, scope: SearchScope) {
  const memory = useRestedSearch(query, findMemory)
  const conversations = useRestedSearch(query, findConversations)
  const sources = [
    { name: 'Memory', scope: 'memory', ...memory },
    { name: 'Conversations', scope: 'conversations', ...conversations },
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
    isCut: sources.some(({ results }) => results.length >= searchLimit && shown >= searchLimit),
    showMore: () => setMore({ view, rows: addedRows + moreRows }),
  }
}

function findMemory(text: string) {
  // Best first: the newest of all documents that share a word with the text is rarely the one meant.
  return BridgeClient.searchMemory({ text, limit: searchLimit, sort: 'relevance' })
}

async function findConversations(text: string, signal: AbortSignal) {
  const find = (scope: 'active' | 'archived') =>
    BridgeClient.listConversations({ text, scope, limit: searchLimit / 2 }, signal)
  const pages = await Promise.all([find('active'), find('archived')])
  return pages
    .flatMap(({ items }) => items)
    .sort((a, b) => Date.parse(b.updatedAt) - Date.parse(a.updatedAt))
}
