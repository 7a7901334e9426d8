import { useCallback, useEffect, useRef, useState } from 'react'
import type { HealthFinding, HealthQueryPage } from '../../../shared/records/memoryHealth.ts'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../shell/client/bridgeErrors.ts'
import { type HealthView, queryOfView } from './healthLanes.ts'

interface Found {
  items: HealthFinding[]
  nextCursor: string | null
}

/**
 * The findings of a view, page by page, and the counts of all. The last list stays in sight until the
 * next one is there.
 */
export function useFindings(view: HealthView, runId: string | undefined) {
  const [found, setFound] = useState<Found | null>(null)
  const [page, setPage] = useState<HealthQueryPage | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  const loads = useRef(0)

  const load = useCallback(
    async (cursor: string | null = null) => {
      const own = ++loads.current
      try {
        const answer = await BridgeClient.queryMemoryHealth({ ...queryOfView(view), cursor })
        if (own !== loads.current) return
        const { items, nextCursor } = answer
        setPage(answer)
        setFound((known) => ({
          items: cursor && known ? [...known.items, ...items] : items,
          nextCursor,
        }))
      } catch (error) {
        if (own === loads.current) setFailure(describeBridgeError(error))
      }
    },
    [view],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: each check has findings of its own.
  useEffect(() => {
    load()
    return () => {
      loads.current++
    }
  }, [load, runId])

  return {
    items: found?.items,
    page,
    failure,
    forgetFailure: () => setFailure(null),
    reload: () => load(),
    loadMore: found?.nextCursor ? () => load(found.nextCursor) : undefined,
  }
}
