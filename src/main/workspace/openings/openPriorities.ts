/*
 * Keeps the working picture of the user's priorities and prepares it anew from evidence. The
 * collector gathers from set-up, mail, calendar, briefing and tasks, the refresh uses it with the
 * generator and the note, and a routine runs that refresh. Conversations reach the same picture
 * through two tools. A change of the note is announced to the scheduler and to the window.
 */
import { PrioritiesEvidenceCollector } from '../../../priorities/evidence/PrioritiesEvidenceCollector.ts'
import { PictureNote } from '../../../priorities/PictureNote.ts'
import { PrioritiesRoutineHandler } from '../../../priorities/PrioritiesRoutineHandler.ts'
import { PrioritiesGenerator } from '../../../priorities/preparation/PrioritiesGenerator.ts'
import { PrioritiesRefresh } from '../../../priorities/preparation/PrioritiesRefresh.ts'
import { prioritiesCheck } from '../../../priorities/prioritiesCheck.ts'
import { runWorkingPictureTool } from '../../../priorities/runWorkingPictureTool.ts'
import { WorkingPictureService } from '../../../priorities/WorkingPictureService.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { localDateContext } from '../../../shared/localDateContext.ts'
import { WorkingPictureToolArguments } from '../../../shared/records/productTools.ts'
import { setupHistoryWindows } from '../../../shared/setup/setupHistoryWindows.ts'
import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspacePriorities {
  picture: WorkingPictureService
  evidence: PrioritiesEvidenceCollector
}

/** The picture of what matters now. Without it routines work with the memory alone. */
export async function openPriorities(opening: WorkspaceOpening): Promise<WorkspacePriorities> {
  const { folder, manifest, application, services } = opening
  const { desktop, memory, runtime, shell } = application
  const { clock } = desktop
  const timezone = () => shell.workspace.timezone()
  // Worked out at each call, so it follows midnight and a change of timezone. At 23:30 UTC on 1
  // May it gives 2 May for Berlin, where it is already 01:30.
  const today = () => localDateContext(clock.now(), timezone()).localDate
  // The services are given as functions because some open later than this or not at all. A missing
  // one is then undefined at the time of asking, and not for good.
  const evidence = new PrioritiesEvidenceCollector({
    sources: () => services.setup?.sources,
    mail: () => services.mail?.contextSources,
    calendar: () => services.calendar?.refresh,
    briefing: () => services.briefing?.service,
    tasks: () => services.tasks?.service,
    today,
    history() {
      const { initialAnchor, historyWindowDays } = services.setup?.journey.latest ?? {}
      // Both values are needed. A window of 0 days is falsy, so a start without history gives no
      // windows, just like a set-up that hasn't begun.
      return initialAnchor && historyWindowDays
        ? setupHistoryWindows(initialAnchor, timezone(), historyWindowDays)
        : []
    },
  })
  const note = new PictureNote({ memory, clock, today, changed: () => announce(opening) })
  const picture = new WorkingPictureService({ note, evidence, today })
  const journey = await services.setup?.journey.snapshot()
  // Set before the routine is registered, so a review that was paused earlier holds the refresh
  // from the beginning. Without a set-up nothing is held.
  picture.holdAutomaticRefresh(Boolean(journey?.reviewPausedAt))

  const refresh = new PrioritiesRefresh({
    note,
    picture,
    evidence,
    today,
    timezone,
    generator: new PrioritiesGenerator({
      registry: runtime.registry,
      workspacePath: folder,
      workspaceId: manifest.workspaceId,
    }),
  })
  opening.onEnd(
    opening.routineWork.register('working-picture', {
      handler: new PrioritiesRoutineHandler(refresh),
      check: prioritiesCheck(picture),
      // The routine counts as ready only once there is a picture to read; null means there is none
      // yet.
      isReady: async () => (await picture.read()) !== null,
      pendingEvidence: () => refresh.pending(),
    }),
  )
  offerTools(opening, picture)
  return { picture, evidence }
}

/** They may have to be prepared again, and the set-up may have its result now. */
function announce({ application, services, signal }: WorkspaceOpening) {
  // The note can change while the workspace closes. Then neither the scheduler nor the window is
  // told.
  if (signal.aborted) return
  services.routines?.scheduler.requestPass()
  const tellWindow = async () => {
    // Reading the state takes a moment in which the workspace may close, so the signal is looked
    // at again afterwards.
    const journey = await services.setup?.journey.state()
    // It may be as before, but the window reads the priorities for this event.
    if (journey && !signal.aborted) application.sendToWindow('setup.changed', journey)
  }
  inBackground(tellWindow(), 'setup.failed')
}

/** Conversations read the priorities, and correct them as the user asks for it. */
function offerTools(opening: WorkspaceOpening, picture: WorkingPictureService) {
  const { tools } = opening.application.runtime
  const names = ['working_picture_read', 'working_picture_update'] as const
  opening.onEnd(
    tools.add({
      names: Object.keys(WorkingPictureToolArguments),
      async execute(given, input, { mode }) {
        // The mode is checked before the tool is told apart, so runs outside a conversation are
        // refused reading as well as updating.
        if (mode !== 'interactive')
          throw new ProductError('policy-blocked', 'Priority corrections belong to a conversation.')
        await picture.initialize()
        // The tools are offered under the keys of WorkingPictureToolArguments, but looked up in
        // names. A tool added there has to be added to names too, or this gives undefined in spite
        // of the assertion.
        const name = names.find((each) => each === given)!
        const answer = await runWorkingPictureTool(picture, name, input)
        // Only an update leads to new preparation, and only after it has succeeded. The
        // preparation goes on in the background, so the answer doesn't wait for its end.
        if (name === 'working_picture_update') await prepareAgain(opening)
        return answer
      },
    }),
  )
}

/** What the user has corrected is saved, whether or not this succeeds. */
async function prepareAgain({ services }: WorkspaceOpening) {
  const { journey } = services.setup ?? {}
  const { initialAnchor, lifecycle } = journey?.latest ?? {}
  // While a set-up has begun and isn't completed, its journey takes care of the new preparation.
  // In other cases the routine runs now: with a completed set-up, without an anchor or without any
  // set-up. If routines are missing too, there is no work and nothing happens.
  const work =
    journey && initialAnchor && lifecycle !== 'completed'
      ? journey.evidenceSettled()
      : services.routines?.scheduler.runNow('working-picture')
  if (work) inBackground(work, 'routine.failed')
}
