import type { EndOfRun } from '../../../shared/conversations/isEndOfRun.ts'
import type { BriefingSnapshot } from '../../../shared/records/briefing.ts'
import { briefingViewOutcomes } from '../../../valueMetrics/briefingViewOutcomes.ts'
import { RecallOutcomeObserver } from '../../../valueMetrics/RecallOutcomeObserver.ts'
import { ValueMetricStore } from '../../../valueMetrics/ValueMetricStore.ts'
import { ValueMetricsService } from '../../../valueMetrics/ValueMetricsService.ts'
import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceMetrics {
  service: Pick<ValueMetricsService, 'catalog' | 'query'>
  /** Takes what features have done for the user, and never fails. */
  recordSafely: ValueMetricsService['recordSafely']
  /** Hears of each tool of the memory that a run has used. */
  recall: RecallOutcomeObserver
  /**
   * The user has looked at this briefing. Answers whether that could be noted.
   * @param isWhole Else it takes nothing back of what an earlier one has brought.
   */
  countView(briefing: BriefingSnapshot, isWhole: boolean): boolean
}

/** The time that Tavrin saved. Without it only these figures are missing. */
export async function openMetrics(opening: WorkspaceOpening): Promise<WorkspaceMetrics> {
  const { folder, application, signal } = opening
  const { clock } = application.desktop
  const service = new ValueMetricsService({
    store: new ValueMetricStore(folder, clock),
    clock,
    timezone: () => application.shell.workspace.timezone(),
    week: async () => opening.services.tasks?.service.week(),
    changed(change) {
      if (!signal.aborted) application.sendToWindow('value-metrics.changed', change)
    },
  })
  opening.onEnd(() => service.close())
  // The count begins now, not with the first outcome.
  service.recordSafely([])
  return {
    service,
    recordSafely: (outcomes, reconciliations) => service.recordSafely(outcomes, reconciliations),
    recall: observeRecall(opening, service),
    countView(briefing, isWhole) {
      const { outcomes, reconciliations } = briefingViewOutcomes(briefing, clock.now())
      return service.recordSafely(outcomes, isWhole ? reconciliations : []) !== null
    },
  }
}

function observeRecall(opening: WorkspaceOpening, service: ValueMetricsService) {
  const { conversations } = opening.application
  const recall = new RecallOutcomeObserver()
  const credit = async (workspaceId: string, conversationId: string, end: EndOfRun) => {
    const outcome = recall.finish(end)
    if (!outcome) return
    const conversation = await conversations.store.describe(workspaceId, conversationId)
    // What another assistant has learnt is no recall of Tavrin's.
    if (conversation && !conversation.metadata.importOrigin) service.recordSafely([outcome])
  }
  opening.onEnd(
    conversations.runNotices.on('ended', ({ workspaceId, conversationId }, end) =>
      inBackground(credit(workspaceId, conversationId, end), 'metrics.failed'),
    ),
  )
  return recall
}
