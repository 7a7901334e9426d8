/*
 * Shows four counts of the memory and reports to their reading when a workspace event says that
 * the memory was refreshed. Until a value is there, a failure with a retry or a loading text takes
 * the place of the figures.
 */
import { useEffect } from 'react'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { LoadingPanel } from '../../shell/elements/LoadingPanel.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import styles from './MemoryOverviewPanel.module.css'

/**
 * Keeps the key and its reader together for whoever uses the same reading; without 'as const' it
 * would be an array of no fixed length, which can't be spread into useRefreshed's parameters.
 */
export const memoryCountsReading = ['memory counts', BridgeClient.memoryCounts] as const

/** How much the memory holds, in four figures. */
export function MemoryOverviewPanel() {
  const { value, failure, changed, refresh } = useRefreshed(...memoryCountsReading)
  useEffect(
    () =>
      BridgeClient.onWorkspaceEvent(({ memoryRefresh }) => {
        if (memoryRefresh !== 'none') changed()
      }),
    [changed],
  )
  // Once there is a value, a later failure leaves the figures standing.
  if (!value && failure)
    return (
      <Notice tone="danger" onRetry={refresh}>
        {failure}
      </Notice>
    )
  if (!value) return <LoadingPanel>Counting…</LoadingPanel>
  const counts = [
    ['Active projects', value.activeProjects],
    ['People', value.people],
    ['Recent meetings', value.meetings],
    ['Memory links', value.links],
  ] as const
  return (
    <dl className={styles.counts}>
      {counts.map(([label, count]) => (
        <div key={label} data-zero={count === 0}>
          <dt>{label}</dt>
          <dd>{count.toLocaleString()}</dd>
        </div>
      ))}
    </dl>
  )
}
