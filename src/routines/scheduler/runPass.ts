import { planRetries } from '../retries/planRetries.ts'
import { admitRequest } from './admitRequest.ts'
import { observeRunnable } from './observeRunnable.ts'
import { queueDemandedRuns } from './queueDemandedRuns.ts'
import { queueDueRuns } from './queueDueRuns.ts'
import { queueEvidenceRuns } from './queueEvidenceRuns.ts'
import type { Scheduling } from './Scheduling.ts'
import { settleCutOffRuns } from './settleCutOffRuns.ts'
import { startWaitingRuns } from './startWaitingRuns.ts'

/** What a pass does, in this order. Each reads anew, since requests come in between. */
const steps: Record<string, (scheduling: Scheduling) => Promise<void>> = {
  forgetFailuresAhead: ({ store, workspaceId, clock }) =>
    store.forgetFailuresAhead(workspaceId, clock.now().toISOString()),
  settleCutOffRuns,
  queueEvidenceRuns,
  queueDueRuns,
  planRetries,
  queueDemandedRuns,
  checkRecommendations,
  startWaitingRuns,
  observeRunnable,
}

/** A laptop whose battery was empty shows an earlier one for a while, on which everything would be due. */
const firstDay = new Date('2026-01-01')

/** Finds out what is to run, and starts what can. Fails only when nothing can be saved. */
export async function runPass(scheduling: Scheduling) {
  const { storage, queue, faults, metrics } = scheduling
  if (scheduling.mode !== 'working' || scheduling.clock.now() < firstDay) return
  if (!(await storage.ensure())) {
    metrics?.reset()
    return
  }
  for (const [name, step] of Object.entries(steps)) {
    if (scheduling.mode !== 'working') return
    await faults.apart(name, () => step(scheduling))
    await queue.letRequestsIn()
  }
}

async function checkRecommendations(scheduling: Scheduling) {
  const { recommendations, policy } = scheduling
  const { globalPaused, memoryMaintenance } = await policy()
  if (globalPaused || memoryMaintenance.paused) return
  await recommendations?.reconcile((request) => admitRequest(scheduling, request))
}
