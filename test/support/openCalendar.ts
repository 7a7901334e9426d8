/*
 * Runs the calendar refresh service over a state store in a test folder, with the connector calls
 * ending in the `answer` callback. The service is wired through the router to one Codex source,
 * whose `call` notes the input and then returns what the test answers. The clock and the two
 * recording lists are handed back, so a test can steer time and see what was asked and when
 * something changed.
 */
import { CalendarRefreshService } from '../../src/calendar/refresh/CalendarRefreshService.ts'
import { CalendarSourceRouter } from '../../src/calendar/sources/CalendarSourceRouter.ts'
import { CodexCalendarSource } from '../../src/calendar/sources/CodexCalendarSource.ts'
import { CalendarStateStore } from '../../src/calendar/state/CalendarStateStore.ts'
import type { CalendarAccount } from '../../src/shared/records/calendar.ts'
import { defaultRunProfile } from '../../src/shared/records/runProfiles.ts'
import { makeTestFolder } from './makeTestFolder.ts'
import { TestClock } from './TestClock.ts'

export type CalendarInput = Record<string, unknown>

export function makeCalendarAccount(accountId: string): CalendarAccount {
  const identityKey = `source-${accountId}`
  const address = `${accountId}@harbor.example`
  // The id alone chooses the connector: `outlook-2` gets `microsoft-calendar`, while `google` and
  // any other id get `google-calendar`.
  const connectorId = accountId.startsWith('outlook') ? 'microsoft-calendar' : 'google-calendar'
  return { accountId, identityKey, address, connectorId, label: accountId, role: 'work' }
}

/** The calendars of ChatGPT over real files, with what the connectors answer in the test's hands. */
export async function openCalendar(
  answer: (input: CalendarInput, toolName: string) => unknown,
  accounts = [makeCalendarAccount('google')],
) {
  const folder = await makeTestFolder()
  const clock = new TestClock(new Date().toISOString())
  const store = new CalendarStateStore(folder)
  const asked: CalendarInput[] = []
  const source = new CodexCalendarSource({
    // Reads the same array that is returned as `accounts`, so an account a test pushes there is
    // part of the next answer.
    access: async () => ({ accounts }),
    async call({ input, toolName }) {
      // Noted before the answer is made, so the input is listed even when `answer` throws.
      asked.push(input)
      return answer(input, toolName)
    },
  })
  const router = new CalendarSourceRouter({
    sources: [{ providerId: 'openai', source }],
    selectedProvider: () => 'openai',
  })
  const changes: number[] = []
  const service = new CalendarRefreshService({
    store,
    source: router,
    clock,
    timezone: () => 'Europe/Berlin',
    changed: () => changes.push(clock.now().getTime()),
  })
  const runProfile = defaultRunProfile('openai')
  const { signal } = new AbortController()
  return {
    folder,
    clock,
    store,
    router,
    service,
    accounts,
    asked,
    changes,
    runProfile,
    // `request` is spread last, so a test can replace the run profile or the signal.
    refresh: (request: Partial<Parameters<typeof service.refresh>[0]> = {}) =>
      service.refresh({ runProfile, signal, ...request }),
    async titles() {
      const { events } = await service.query(service.defaultRange)
      return events.map(({ title }) => title)
    },
  }
}
