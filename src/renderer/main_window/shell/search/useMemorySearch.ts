import { useEffect, useState } from 'react'
import type { MemorySearchResult } from '../../../../shared/memory/memoryDocument.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { describeBridgeError } from '../client/bridgeErrors.ts'

const restMilliseconds = 120
const pageSize = 20

/** The most that one search finds. */
export const searchLimit = 200

interface Answer {
  query: string
  attempt: number
  results: MemorySearchResult[]
  /** How many of the results are shown. */
  shown: number
  error: string | null
}

const noAnswer: Answer = { query: '', attempt: 0, results: [], shown: 0, error: null }

/**
 * Searches the memory for a text once it has rested for a moment. While a search runs, the answer
 * is still that of the last one.
 */
export function useMemorySearch(query: string) {
  const [answer, setAnswer] = useState(noAnswer)
  const [attempt, setAttempt] = useState(0)

  useEffect(() => {
    if (!query) {
      setAnswer(noAnswer)
      return
    }
    let isWanted = true
    const timer = setTimeout(async () => {
      const found = await findMemory(query)
      if (isWanted) setAnswer({ ...found, query, attempt, shown: pageSize })
    }, restMilliseconds)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [query, attempt])

  return {
    ...answer,
    isSearching: query !== '' && (answer.query !== query || answer.attempt !== attempt),
    showMore: () => setAnswer({ ...answer, shown: answer.shown + pageSize }),
    retry: () => setAttempt(attempt + 1),
  }
}

async function findMemory(text: string) {
  try {
    // Best first: the newest of all documents that share a word with the text is rarely the one meant.
    const results = await BridgeClient.searchMemory({ text, limit: searchLimit, sort: 'relevance' })
    return { results, error: null }
  } catch (error) {
    return { results: [], error: describeBridgeError(error, 'Search could not be completed.') }
  }
}
