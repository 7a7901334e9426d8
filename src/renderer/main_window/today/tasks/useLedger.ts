/*
 * Reads the task ledger page by page through the bridge and keeps the result in React state. Every
 * reading starts from the first page and goes on until it has as many tasks as are wanted or no
 * cursor is left, then replaces the list in one step. Task changes, a new query and reading on all
 * go through the same function, and a shared counter makes older readings drop their answers.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type { ObligationLedgerQuery, ObligationView } from '../../../../shared/records/tasks.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { onTaskChanges } from './onTaskChanges.ts'

interface LedgerPage {
  items: ObligationView[]
  nextCursor: string | null
  readAt: string
}

const pageSize = 200

/** The open tasks that match, as far as the user has read on. Only the newest answer counts. */
export function useLedger(query: Omit<ObligationLedgerQuery, 'cursor' | 'limit'>) {
  const [page, setPage] = useState<LedgerPage | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  const reading = useRef(0)
  /** How many tasks the user has in sight, or wants to see. */
  const wanted = useRef(pageSize)
  // As text, the query stays equal between renders even if the caller builds a new object each
  // time, so the effect below does not read again without need.
  const key = JSON.stringify(query)

  const read = useCallback(async () => {
    const own = ++reading.current
    // Taken before the first request, so a change made during the reading counts as later than the
    // page.
    const readAt = new Date().toISOString()
    try {
      const items: ObligationView[] = []
      let cursor: string | null = null
      do {
        const next = await BridgeClient.obligationLedger({
          ...JSON.parse(key),
          cursor,
          limit: pageSize,
        })
        // Checked after each page, so an outdated reading also stops asking for more.
        if (own !== reading.current) return
        items.push(...next.items)
        cursor = next.nextCursor
      } while (cursor && items.length < wanted.current)
      setPage({ items, nextCursor: cursor, readAt })
      setFailure(null)
    } catch (error) {
      if (own !== reading.current) return
      // The last page stays in place beside the failure.
      setFailure(describeBridgeError(error, 'Tasks could not be loaded.'))
    }
  }, [key])

  useEffect(() => {
    wanted.current = pageSize
    void read()
    const end = onTaskChanges(read)
    return () => {
      end()
      // Raising the counter makes a reading under way stale, so it sets no state after the unmount
      // or for an old query.
      reading.current++
    }
  }, [read])

  const readOn = useCallback(() => {
    // From 200 wanted tasks this goes to 400, and the next reading fetches two full pages from the
    // start.
    wanted.current += pageSize
    void read()
  }, [read])
  return { page, failure, refresh: read, readOn }
}
