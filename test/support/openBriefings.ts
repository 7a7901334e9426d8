import { BriefingCalendarReader } from '../../src/briefing/calendar/BriefingCalendarReader.ts'
import { DailyBriefingService } from '../../src/briefing/DailyBriefingService.ts'
import { BriefingEvidenceCollector } from '../../src/briefing/evidence/BriefingEvidenceCollector.ts'
import { DailyBriefingGenerator } from '../../src/briefing/generation/DailyBriefingGenerator.ts'
import { knownNames } from '../../src/briefing/knownNames.ts'
import { DailyBriefingRoutineHandler } from '../../src/briefing/routine/DailyBriefingRoutineHandler.ts'
import { BriefingStore } from '../../src/briefing/storage/BriefingStore.ts'
import { ResearchCache } from '../../src/briefing/storage/ResearchCache.ts'
import { loadCommunicationPreferences } from '../../src/conversations/communication/loadCommunicationPreferences.ts'
import type { RoutineHandlerRequest } from '../../src/routines/handlers/RoutineHandler.ts'
import { defaultCalendarState } from '../../src/shared/records/calendar.ts'
import type { RunExternalAccount } from '../../src/shared/records/externalAccounts.ts'
import type { RoutineContinuation } from '../../src/shared/records/routineProgress.ts'
import type { MailEntry } from '../agents/sources/mailbox.ts'
import { BriefingModel } from './BriefingModel.ts'
import { ListedCalendars } from './ListedCalendars.ts'
import { makeTurns } from './makeTurns.ts'
import { openMemory } from './openMemory.ts'
import { TestClock } from './TestClock.ts'

export const userAddress = 'anna@birkholm.example'

/**
 * The first account has mail and a calendar, the second a calendar only. The array is shared by
 * all calls of `openBriefings`, so a test that alters an entry alters it for the later ones too.
 */
const accounts: RunExternalAccount[] = [
  {
    externalAccountId: 'work',
    providerFamily: 'google-workspace',
    role: 'work',
    primary: true,
    resources: ['mail', 'calendar'],
  },
  {
    externalAccountId: 'museum',
    providerFamily: 'microsoft-365',
    role: 'personal',
    primary: false,
    resources: ['calendar'],
  },
]

/** The briefing over a real memory and real files; calendars, mail and the model are the test's. */
export async function openBriefings(
  mail: MailEntry[] = [],
  documents: Record<string, string> = {},
) {
  const clock = new TestClock('2030-05-01T06:00:00Z')
  const { root, memory, write } = await openMemory(documents)
  const calendars = new ListedCalendars(clock, userAddress)
  const pages: Record<string, string> = {}
  const model = await BriefingModel.open({ clock, mail, userAddress })
  const store = new BriefingStore(root)
  const access = { allowedConnectorTools: model.tools, externalAccounts: accounts }
  // At 0 there is no place for an extra meeting. Any other number grants one at each request: it
  // is not counted down, and `release` does nothing.
  const places = { extra: 0 }
  // The dates of all change notices in order, with repeats, across runs and restarts.
  const changes: string[] = []

  // Reassigned by `start`. `generate` below reads the variable at each call, so it reaches the
  // newest service after a restart.
  let service: DailyBriefingService
  const start = () => {
    const evidence = new BriefingEvidenceCollector({
      memory,
      clock,
      tasks: () => undefined,
      research: new ResearchCache(root),
      // Pages are found by their exact address; one that the test has not set gives null.
      readPage: async (url) => pages[url] ?? null,
    })
    // The model outlasts a restart, so it must be pointed at the new collector. Otherwise it would
    // keep the old one, while the generator asks the new one for its observations.
    model.watcher = evidence
    service = new DailyBriefingService({
      store,
      evidence,
      clock,
      timezone: () => calendars.timezone,
      latestRun: async () => null,
      // Made anew at each question, so a calendar account added during a test counts from then on.
      readableCalendars: async () => new Set(Object.keys(calendars.accounts)),
      calendars: async () => defaultCalendarState(),
      generator: new DailyBriefingGenerator({
        runtime: model,
        workspaceId: 'workspace',
        workspacePath: root,
        clock,
        calendar: new BriefingCalendarReader(() => calendars),
        connectorAccess: async () => access,
        connectorObservation: (runId) => evidence.connectorObservation(runId),
        restoreSources: (sources) => evidence.restoreCheckpointSources(sources),
        acquireExtraMeeting: async () => (places.extra ? { release() {} } : null),
        communication: () => loadCommunicationPreferences(root),
        // Lists the people at the time of asking, so one written to the memory later is known as
        // well.
        names: async () => knownNames(await memory.list('person'), []),
      }),
    })
    return new DailyBriefingRoutineHandler({
      service,
      changed: ({ localDates }) => changes.push(...localDates),
    })
  }
  let handler = start()
  const { stages, makeTurn } = makeTurns('daily-briefing', clock)
  const turn = (request: Partial<RoutineHandlerRequest> = {}, seconds = 600) => {
    const deadlineAt = clock.now().getTime() + seconds * 1000
    // `execution` stands after `...request`, since the other way round the request's own would
    // replace it and `seconds` would be lost. A `deadlineAt` given in the request still wins.
    return handler.run(makeTurn({ ...request, execution: { deadlineAt, ...request.execution } }))
  }

  /** All turns of a new run. */
  const run = async (request: Partial<RoutineHandlerRequest> = {}) => {
    // The run finds no stages of an earlier one. The briefing store is left alone, so earlier
    // briefings remain.
    stages.clear()
    let continuation: RoutineContinuation | undefined
    // At most 49 turns. A run that ends in its third turn returns `turns: 3`; one that still
    // yields after the last turn leads to the error below, so a test cannot loop forever on it.
    for (let turns = 1; turns < 50; turns++) {
      // In the first turn `continuation` is undefined and spreads nothing, so one given in the
      // request holds. From the second turn on the handler's own replaces it.
      const result = await turn({ ...request, ...(continuation && { continuation }) })
      if (result.outcome !== 'yielded') return { ...result, turns }
      continuation = result.continuation
    }
    throw new Error('The run has no end.')
  }
  return {
    clock,
    root,
    write,
    calendars,
    pages,
    model,
    store,
    changes,
    stages,
    places,
    access,
    turn,
    run,
    /** As without any routine. */
    generate: (request: Parameters<DailyBriefingService['generate']>[0]) =>
      service.generate(request),
    /** As after a crash: only what is saved is still known. */
    restart() {
      // The clock, the stages and the store stay, so a test can go on with `turn` in the middle of
      // a run. `run` would clear the stages first.
      handler = start()
    },
  }
}
