import { DailyBriefingService } from '../../../briefing/DailyBriefingService.ts'
import { BriefingStore } from '../../../briefing/storage/BriefingStore.ts'
import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { findLatestRun } from './findLatestRun.ts'

export interface WorkspaceBriefing {
  /** The first of its `targetDates` is the current one, and `get` has the briefing of a date. */
  service: Pick<DailyBriefingService, 'get' | 'evidenceDetail' | 'targetDates'>
}

/** The briefing of the day. Without it Today shows the rest. */
export async function openBriefing(opening: WorkspaceOpening): Promise<WorkspaceBriefing> {
  const { folder, application } = opening
  const service = new DailyBriefingService({
    store: new BriefingStore(folder),
    clock: application.desktop.clock,
    timezone: () => opening.require('memory').timezones.current(),
    latestRun: (localDate) => findLatestRun(opening, 'daily-briefing', localDate),
  })
  inBackground(service.maintainRetention(), 'briefing.retention-issue')
  return { service }
}
