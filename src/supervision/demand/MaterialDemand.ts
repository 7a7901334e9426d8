import type { DemandImpact } from '../../routines/DemandImpact.ts'
import type { RecoveryContext } from '../coordinator/RecoveryContext.ts'
import { claimNotice } from '../recovery/escalations.ts'
import { findOverdueRecoveries } from './findOverdueRecoveries.ts'
import { inheritNotice } from './inheritNotice.ts'
import { recordOverdue } from './recordOverdue.ts'
import { updateQueuedDemand } from './updateQueuedDemand.ts'

/** Tells the user of results that are overdue, as long as they are: each pass renews what it finds. */
export class MaterialDemand {
  #context: RecoveryContext
  /** The incidents that kept overdue results back when they were looked at last. */
  #incidents = new Set<string>()

  constructor(context: RecoveryContext) {
    this.#context = context
  }

  async update(workspaceId: string, impacts: DemandImpact[]) {
    const context = this.#context
    const overdue = await findOverdueRecoveries(context, workspaceId, impacts)
    for (const [incidentId, recoveries] of overdue) {
      await recordOverdue(context, incidentId, recoveries)
      for (const recovery of recoveries) await inheritNotice(context, incidentId, recovery)
      if (await claimNotice(context, incidentId)) context.notify(recoveries[0]!.occurrenceId)
    }
    for (const incidentId of this.#incidents) {
      if (!overdue.has(incidentId)) await recordOverdue(context, incidentId, [])
    }
    this.#incidents = new Set(overdue.keys())
    await updateQueuedDemand(context, workspaceId, impacts)
  }
}
