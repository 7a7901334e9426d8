import { CalendarRefreshService } from '../../../calendar/refresh/CalendarRefreshService.ts'
import { CalendarSourceRouter } from '../../../calendar/sources/CalendarSourceRouter.ts'
import { CalendarStateStore } from '../../../calendar/state/CalendarStateStore.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceCalendar {
  store: CalendarStateStore
  /** The calendars that may be read now. */
  router: CalendarSourceRouter
  refresh: CalendarRefreshService
}

/** The coming meetings. Without it none are shown. */
export async function openCalendar(opening: WorkspaceOpening): Promise<WorkspaceCalendar> {
  const { folder, signal, application } = opening
  const { desktop, shell, sendToWindow } = application
  const store = new CalendarStateStore(folder)
  await store.prepare()
  const router = new CalendarSourceRouter({
    sources: [],
    selectedProvider: () => shell.aiDefaults.conversationProfile.providerId,
  })
  const refresh = new CalendarRefreshService({
    ...{ store, source: router, clock: desktop.clock },
    timezone: () => shell.workspace.timezone(),
    changed() {
      if (!signal.aborted) sendToWindow('calendar.changed', {})
    },
  })
  return { store, router, refresh }
}
