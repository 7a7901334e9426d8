import { useEffect, useEffectEvent, useState } from 'react'
import { describeBridgeError } from '../client/bridgeErrors.ts'

const restMilliseconds = 120

interface Answer<Result> {
  query: string
  attempt: number
  results: Result[]
  error: string | null
}

/**
 * Searches for a text once it has rested for a moment. While a search runs, the answer is still that
 * of the last one.
 * @param find Its signal is aborted when another text is wanted.
 */
export function useRestedSearch<Result>(
  query: string,
  find: (text: string, signal: AbortSignal) => Promise<Result[]>,
) {
  const noAnswer: Answer<Result> = { query: '', attempt: 0, results: [], error: null }
  const [answer, setAnswer] = useState(noAnswer)
  const [attempt, setAttempt] = useState(0)

  const search = useEffectEvent(async (signal: AbortSignal) => {
    let found: Pick<Answer<Result>, 'results' | 'error'>
    try {
      found = { results: await find(query, signal), error: null }
    } catch (error) {
      found = { results: [], error: describeBridgeError(error, 'Search could not be completed.') }
    }
    if (!signal.aborted) setAnswer({ ...found, query, attempt })
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt is another search.
  useEffect(() => {
    const wanted = new AbortController()
    if (!query) setAnswer(noAnswer)
    const timer = query && setTimeout(() => search(wanted.signal), restMilliseconds)
    return () => {
      wanted.abort()
      clearTimeout(timer)
    }
  }, [query, attempt])

  return {
    results: answer.results,
    error: answer.error,
    isSearching: query !== '' && (answer.query !== query || answer.attempt !== attempt),
    retry: () => setAttempt(attempt + 1),
  }
}
