/*
 * Answers requests for calendar events, starts their refresh and opens their links. Reading and
 * opening both go through `query`, which asks with the run profile of the calendar-refresh
 * routine. Refreshing goes to the scheduler of the routines instead, which is looked up per
 * request because the workspace may not be open yet.
 */
import { httpsUrlOrNull } from '../../calendar/events/httpsUrlOrNull.ts'
import type { DesktopOpener } from '../../platform/Desktop.ts'
import type { CalendarRange } from '../../shared/records/calendar.ts'
import type { ShellState } from '../ShellState.ts'
import { noRoutines } from '../workspace/noRoutines.ts'
import { routineRunProfile } from '../workspace/routineRunProfile.ts'
import type { RegisterChannel } from './registerChannel.ts'

interface Needs {
  shell: ShellState
  opener: Pick<DesktopOpener, 'openLink'>
}

export function registerCalendarChannels(register: RegisterChannel, { shell, opener }: Needs) {
  const { workspace } = shell
  const scheduler = () => workspace.opening?.services.routines?.scheduler

  /** With the calendars that the routine keeps up to date, whichever AI the user talks with. */
  const query = async (range: CalendarRange) => {
    const { refresh } = workspace.require('calendar', 'Open a workspace to use Calendar.')
    return refresh.query(range, {
      runProfile: await routineRunProfile(shell, 'calendar-refresh'),
    })
  }

  register('calendar.get', (range) => {
    // The refresh isn't awaited, so the answer below doesn't wait for newer events. A window that
    // nobody uses asks for none.
    if (shell.isWindowInUse) scheduler()?.requestRefresh('calendar-refresh', range)
    return query(range)
  })
  register('calendar.refresh', async ({ from, to }) => {
    const routines = scheduler() ?? noRoutines()
    // The user may have mended the access at the provider, of which nobody else hears.
    const { providerId } = await routineRunProfile(shell, 'calendar-refresh')
    // This comes before `runNow`, so the scheduler has heard of the access by the time the run is
    // asked for.
    routines.authorizationChanged({ providerId, resource: 'calendar' })
    return routines.runNow('calendar-refresh', [from, to])
  })
  register('calendar.open', async ({ range, eventKey, target }) => {
    // The page sends a key and a target, never a URL: the link is taken from the event found again
    // in the same range.
    const { events } = await query(range)
    const event = events.find((event) => event.eventKey === eventKey)
    const url = httpsUrlOrNull(target === 'join' ? event?.joinUrl : event?.openUrl)
    if (url) await opener.openLink(url)
    return { opened: url !== null }
  })
}
