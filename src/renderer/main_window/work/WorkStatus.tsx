/*
 * Picks one thing to show, the most pressing first: a running routine, then an unhealthy runtime,
 * then a quiet line that scheduling is active. The runtime watched is that of the profile for
 * background work.
 */
import type {
  RoutineOverview,
  RoutineProgressEvent,
} from '../../../shared/records/routineOverview.ts'
import { RuntimeStatusNotice } from '../shell/ai/connection/RuntimeStatusNotice.tsx'
import { isHealthy } from '../shell/ai/connection/RuntimeStatusStore.ts'
import { useRuntimeStatus } from '../shell/ai/connection/useRuntimeStatus.ts'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { useRefreshed } from '../shell/state/useRefreshed.ts'
import { RunningLine } from './RunningLine.tsx'
import styles from './WorkStatus.module.css'

interface Props {
  overview: RoutineOverview | undefined
  progress: RoutineProgressEvent | null
}

/** The right end of the page's head: what runs, or whether anything will. */
export function WorkStatus({ overview, progress }: Props) {
  const { value: profiles } = useRefreshed('ai defaults', BridgeClient.workspaceAiDefaults)
  // The background override goes before the default profile. With neither, `providerId` is
  // undefined and the flag passed to `useRuntimeStatus` is false.
  const { providerId } = profiles?.backgroundOverride ?? profiles?.defaultProfile ?? {}
  const runtime = useRuntimeStatus(providerId, providerId !== undefined)
  // The key keeps the end of one run's cancelling from the next one.
  if (progress) return <RunningLine key={progress.occurrenceId} progress={progress} />
  if (runtime && !isHealthy(runtime)) return <RuntimeStatusNotice status={runtime} />
  // Says nothing until the overview is known or while either pause holds, since "Scheduling
  // active" would then be unfounded.
  if (!overview || overview.globallyPaused || overview.maintenancePaused) return null
  return <span className={styles.quiet}>Scheduling active</span>
}
