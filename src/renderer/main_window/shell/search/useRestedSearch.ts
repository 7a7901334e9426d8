import { useEffect, useEffectEvent, useState } from 'react'
import { describeBridgeError } from '../client/bridgeErrors.ts'

const restMilliseconds = 120

interface Found<Result> {
  results: Result[]
  /** There are more than one search finds. */
  isCut: boolean
}

interface Answer<Result> extends Found<Result> {
  query: string
  attempt: number
  error: string | null
}

/**
 * Searches for a text once it has rested for a moment. While a search runs, the answer is still that
 * of the last one.
 * @param find Its signal is aborted when another text is wanted.
 */
export function useRestedSearch<Result>(
  query: string,
  find: (text: string, signal: AbortSignal) => Promise<Found<Result>>,
) {
  const noAnswer: Answer<Result> = {
    query: '',
    attempt: 0,
    results: [],
    isCut: false,
    error: null,
  }
  const [answer, setAnswer] = useState(noAnswer)
  const [attempt, setAttempt] = useState(0)

  const search = useEffectEvent(async (signal: AbortSignal) => {
    let next: Answer<Result>
    try {
      next = { ...(await find(query, signal)), query, attempt, error: null }
    } catch (error) {
      const problem = describeBridgeError(error, 'Search could not be completed.')
      next = { ...noAnswer, query, attempt, error: problem }
    }
    if (!signal.aborted) setAnswer(next)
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
    isCut: answer.isCut,
    error: answer.error,
    isSearching: query !== '' && (answer.query !== query || answer.attempt !== attempt),
    retry: () => setAttempt(attempt + 1),
  }
}
