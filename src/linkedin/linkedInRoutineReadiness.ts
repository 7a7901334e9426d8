/*
 * Joins the connector list and the routine queue into one answer: whether the provider's browser
 * can be used, and whether the routine runs, waits or rests.
 */
import type { ConnectorStatusList } from '../shared/records/connectors.ts'
import { type LinkedInReadiness, linkedInReadinessSchema } from '../shared/records/linkedIn.ts'
import type { RoutineQueueView } from '../shared/records/routineOverview.ts'
import type { LinkedInRoutineId } from './LinkedInRoutineId.ts'

/** Whether a routine can work in the browser of an AI provider, and what it is doing. */
export function linkedInRoutineReadiness(
  routineId: LinkedInRoutineId,
  providerId: string,
  { entries }: Pick<ConnectorStatusList, 'entries'>,
  { running, queued }: RoutineQueueView,
): LinkedInReadiness {
  const browser = entries.find(
    ({ connectorId, runtimeProviderId }) =>
      connectorId === 'browser-research' && runtimeProviderId === providerId,
  )
  // An unknown state passes without a tool count, but a connected browser needs at least one
  // discovered tool, so a count of 0 or none makes it not ready.
  const isConnected =
    browser?.connectionState === 'unknown' ||
    (browser?.connectionState === 'connected' && (browser.discoveredToolCount ?? 0) > 0)
  const active = running.find(({ routineIds }) => routineIds.includes(routineId))
  const waiting = queued.find(({ occurrence }) => occurrence.routineIds.includes(routineId))
  // Running wins over queued, so a waiting occurrence's reason and message show only when nothing
  // runs.
  return linkedInReadinessSchema.parse({
    providerId,
    browserReady: Boolean(browser?.enabled && browser.readEnabled && isConnected),
    activity: active ? 'running' : (waiting?.waitingReason ?? null),
    message: (active ? active.progress?.message : waiting?.occurrence.message) ?? null,
  })
}
