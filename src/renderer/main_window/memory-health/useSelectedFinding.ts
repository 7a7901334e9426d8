import { useCallback, useEffect, useRef, useState } from 'react'
import type { HealthFinding } from '../../../shared/records/memoryHealth.ts'
import type { HealthView } from './healthLanes.ts'
import { loadOpenHealthFinding } from './loadOpenHealthFinding.ts'

/** The finding that the user looks at. It goes when it is settled, unless the list shows such ones. */
export function useSelectedFinding({ lane, delta }: HealthView, runId: string | undefined) {
  const [finding, setFinding] = useState<HealthFinding | null>(null)
  const selected = useRef<string | null>(null)
  const showsSettled = lane === 'suppressed' || delta === 'resolved'
  const select = (chosen: HealthFinding | null) => {
    selected.current = chosen?.fingerprint ?? null
    setFinding(chosen)
  }
  const reload = useCallback(async () => {
    const fingerprint = selected.current
    if (!fingerprint) return
    const latest = await loadOpenHealthFinding(fingerprint, showsSettled)
    if (selected.current !== fingerprint) return
    if (!latest) selected.current = null
    setFinding(latest)
  }, [showsSettled])
  // biome-ignore lint/correctness/useExhaustiveDependencies: each check may have settled it.
  useEffect(() => {
    // The next check reads it again; until then the last state stays in sight.
    reload().catch(() => {})
  }, [reload, runId])
  return { finding, select, reload }
}
