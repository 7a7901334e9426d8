/*
 * Opens the daily briefing: a service over a store in the workspace folder, the routine that makes
 * briefings, and the tools by which conversations reach them. One evidence collector serves both
 * the service and the generator, so both work with the same observations. The policy service must
 * be open beforehand, since its governor is needed at once; the other required subsystems are
 * looked up only when they are used.
 */
import { BriefingCalendarReader } from '../../../briefing/calendar/BriefingCalendarReader.ts'
import { DailyBriefingService } from '../../../briefing/DailyBriefingService.ts'
import { BriefingEvidenceCollector } from '../../../briefing/evidence/BriefingEvidenceCollector.ts'
import { ConnectorCooldown } from '../../../briefing/evidence/ConnectorCooldown.ts'
import { readPublicPage } from '../../../briefing/evidence/readPublicPage.ts'
import { DailyBriefingGenerator } from '../../../briefing/generation/DailyBriefingGenerator.ts'
import { knownNames } from '../../../briefing/knownNames.ts'
import { briefingCheck } from '../../../briefing/routine/briefingCheck.ts'
import { DailyBriefingRoutineHandler } from '../../../briefing/routine/DailyBriefingRoutineHandler.ts'
import { BriefingStore } from '../../../briefing/storage/BriefingStore.ts'
import { ResearchCache } from '../../../briefing/storage/ResearchCache.ts'
import { loadCommunicationPreferences } from '../../../conversations/communication/loadCommunicationPreferences.ts'
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import { defaultCalendarState } from '../../../shared/records/calendar.ts'
import type { RunProfile } from '../../../shared/records/runProfiles.ts'
import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { findLatestRun } from './findLatestRun.ts'
import { offerBriefingTools } from './offerBriefingTools.ts'
import type { WorkspaceMetrics } from './openMetrics.ts'

export interface WorkspaceBriefing {
  /** The first of its `targetDates` is the current one, and `get` has the briefing of a date. */
  service: Pick<DailyBriefingService, 'get' | 'isWhole' | 'evidenceDetail' | 'targetDates'>
  /** Counts the time that a briefing has saved the user who looks at it; answers whether it did. */
  countView?: WorkspaceMetrics['countView']
}

/** The briefing of the day. Without it Today shows the rest. */
export async function openBriefing(opening: WorkspaceOpening): Promise<WorkspaceBriefing> {
  const { folder, application, services, signal } = opening
  const { clock } = application.desktop
  const store = new BriefingStore(folder)
  const evidence = openEvidence(opening)
  const service = new DailyBriefingService({
    store,
    evidence,
    clock,
    generator: openGenerator(opening, evidence),
    // Memory and sources are required at the call, so a briefing asked for before they are open
    // fails here.
    timezone: () => opening.require('memory').timezones.current(),
    readableCalendars: () => opening.require('sources').access.readableCalendarIds(),
    // Unlike those two, the calendar may be missing: the default state then takes its place.
    calendars: async () => services.calendar?.store.read() ?? defaultCalendarState(),
    // The id has to be the one the handler is registered under below, or no run would be found.
    latestRun: (localDate) => findLatestRun(opening, 'daily-briefing', localDate),
  })
  // A function, because the calendar may open after the briefing; the check requires it only when
  // it calls this.
  const calendar = () => opening.require('calendar').store
  const handler = new DailyBriefingRoutineHandler({
    service,
    changed(change) {
      if (!signal.aborted) application.sendToWindow('briefing.changed', change)
    },
  })
  opening.onEnd(
    opening.routineWork.register('daily-briefing', {
      handler,
      check: briefingCheck({ briefings: store, calendar }),
    }),
  )
  // Not awaited, so the opening doesn't wait for the upkeep of old briefings.
  inBackground(service.maintainRetention(), 'briefing.retention-issue')
  offerBriefingTools(opening, service)
  // The metrics are looked up once, here. If they are not open by now, `countView` stays undefined
  // for as long as the workspace is open.
  return { service, countView: opening.services.metrics?.countView }
}

function openEvidence(opening: WorkspaceOpening) {
  const { folder, services, application } = opening
  const { memory, runtime, desktop } = application
  const { clock } = desktop
  const evidence = new BriefingEvidenceCollector({
    memory,
    clock,
    readPage: readPublicPage,
    // Looked up at each call, so tasks that open later are found, and undefined stands for none.
    tasks: () => services.tasks?.service,
    research: new ResearchCache(folder),
  })
  const cooldown = new ConnectorCooldown({
    clock,
    // A run that is unknown, or that carries no `briefingExecution`, has no scope.
    scopeOf: (runId) => runtime.registry.requestForRun(runId)?.briefingExecution?.recoveryScope,
  })
  const { governor } = opening.require('policy')
  // Both watchers see connector reads until the workspace ends, each with its own registration to
  // undo.
  for (const watcher of [cooldown, evidence]) opening.onEnd(governor.watchReads(watcher))
  return evidence
}

function openGenerator(opening: WorkspaceOpening, evidence: BriefingEvidenceCollector) {
  const { folder, manifest, application } = opening
  const { registry, capacity } = application.runtime
  return new DailyBriefingGenerator({
    runtime: registry,
    workspaceId: manifest.workspaceId,
    workspacePath: folder,
    clock: application.desktop.clock,
    calendar: new BriefingCalendarReader(() => opening.require('calendar').refresh),
    // `localOnly` is not set here, unlike in the lookups of the reviews and the scheduler, and
    // access without an account is asked for too.
    connectorAccess: ({ providerId }) =>
      opening
        .require('sources')
        .access.resolveAllowedConnectorAccess({ providerId, includeUnaccounted: true }),
    // This and the next line go to the collector that the service holds; a second collector would
    // not know what was observed in the run or restored from a checkpoint.
    connectorObservation: (runId) => evidence.connectorObservation(runId),
    restoreSources: (sources) => evidence.restoreCheckpointSources(sources),
    // An extra meeting asks for capacity of its own, under a purpose apart from that of the run.
    acquireExtraMeeting: (profile) => capacity.acquireRunCapacity('briefing-meeting', profile),
    communication: () => loadCommunicationPreferences(folder),
    names: (...people) => findNames(opening, ...people),
  })
}

async function findNames(
  { application, services }: WorkspaceOpening,
  addresses: readonly string[],
  profile: RunProfile,
) {
  // A failure here is passed on to the caller, while a failed lookup of senders is only captured.
  // Without the mail service the names come from the memory alone.
  const people = await application.memory.list('person')
  // Without their names, people are called by their addresses.
  const senders = await services.mail?.views
    .senders(addresses, profile)
    .catch((failure) => diagnostics.capture('email.triage-issue', failure))
  return knownNames(people, senders ?? [])
}
