/*
 * Builds the calendar part of a workspace: a store in the workspace folder, a router over two
 * provider sources, and a refresh service that reads through the router and keeps its state in the
 * store. A scheduled routine drives the same refresh service that callers receive. The router
 * needs the 'sources' and 'policy' parts, so both must be obtainable from the opening by then.
 */
import { CalendarRefreshRoutineHandler } from '../../../calendar/refresh/CalendarRefreshRoutineHandler.ts'
import { CalendarRefreshService } from '../../../calendar/refresh/CalendarRefreshService.ts'
import { calendarRefreshCheck } from '../../../calendar/refresh/calendarRefreshCheck.ts'
import { CalendarScanner } from '../../../calendar/sources/CalendarScanner.ts'
import { CalendarSourceRouter } from '../../../calendar/sources/CalendarSourceRouter.ts'
import { CodexCalendarSource } from '../../../calendar/sources/CodexCalendarSource.ts'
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
  const { clock } = desktop
  const store = new CalendarStateStore(folder)
  // Awaited before the refresh service and its routine exist, so neither can meet a store that
  // isn't prepared.
  await store.prepare()
  const router = openRouter(opening)
  const refresh = new CalendarRefreshService({
    store,
    clock,
    source: router,
    timezone: () => shell.workspace.timezone(),
    changed() {
      // A refresh may finish after the workspace has ended; its news must not reach a window that
      // has moved on.
      if (!signal.aborted) sendToWindow('calendar.changed', {})
    },
  })
  opening.onEnd(
    opening.routineWork.register('calendar-refresh', {
      handler: new CalendarRefreshRoutineHandler({ calendar: refresh, clock }),
      check: calendarRefreshCheck(store),
    }),
  )
  return { store, router, refresh }
}

function openRouter(opening: WorkspaceOpening) {
  const { folder, manifest, application } = opening
  const { runtime, shell } = application
  const { access, calls } = opening.require('sources')
  const scanner = new CalendarScanner({
    registry: runtime.registry,
    workspacePath: folder,
    workspaceId: manifest.workspaceId,
    access: () => access.listCalendarAccounts('anthropic'),
  })
  // The scanner learns from reads the governor sees, so it has to be registered there as well as
  // in the router.
  opening.onEnd(opening.require('policy').governor.watchReads(scanner))
  const codex = new CodexCalendarSource({
    access: () => access.listCalendarAccounts('openai'),
    async call(call, callSignal) {
      const { result } = await calls.callSource('openai', call, callSignal)
      return result
    },
  })
  return new CalendarSourceRouter({
    sources: [
      { providerId: 'anthropic', source: scanner },
      { providerId: 'openai', source: codex },
    ],
    // Passed as a function, so a changed conversation profile can take effect without opening the
    // workspace again.
    selectedProvider: () => shell.aiDefaults.conversationProfile.providerId,
  })
}
