/*
 * Replaces the open workspace by another: ends the old one, adds the subsystems to a new opening
 * one after the other, and marks the workspace open before those that work by themselves begin.
 * The signal of the opening is looked at before the workspace counts as open and again before the
 * window hears of it, so that a quit halfway stops both. A failure that leaves this sequence ends
 * the opening and reaches the caller explained.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import { openBriefing } from './openings/openBriefing.ts'
import { openCalendar } from './openings/openCalendar.ts'
import { openConnectors } from './openings/openConnectors.ts'
import { openConversations } from './openings/openConversations.ts'
import { openHealth } from './openings/openHealth.ts'
import { openLibrary } from './openings/openLibrary.ts'
import { openLibraryWatch } from './openings/openLibraryWatch.ts'
import { openLinkedIn } from './openings/openLinkedIn.ts'
import { openLocalTools } from './openings/openLocalTools.ts'
import { openMail } from './openings/openMail.ts'
import { openMemory } from './openings/openMemory.ts'
import { openMetrics } from './openings/openMetrics.ts'
import { openPolicy } from './openings/openPolicy.ts'
import { openPriorities } from './openings/openPriorities.ts'
import { openRoutines } from './openings/openRoutines.ts'
import { openRuntime } from './openings/openRuntime.ts'
import { openSetup } from './openings/openSetup.ts'
import { openSources } from './openings/openSources.ts'
import { openTaskCapture } from './openings/openTaskCapture.ts'
import { openTasks } from './openings/openTasks.ts'
import { takeUpSetup } from './openings/takeUpSetup.ts'
import { sendWorkspaceEvent } from './sendWorkspaceEvent.ts'
import { WorkspaceOpening } from './WorkspaceOpening.ts'
import { explainWorkspaceFailure } from './workspaceFailure.ts'

/**
 * Makes a folder the open workspace. Must run in the workspace's turn. Each subsystem may use those
 * before it while it opens, and all of them later.
 */
export async function openWorkspace(
  folder: string,
  application: ApplicationServices,
  { created = false, takesDraft = created }: { created?: boolean; takesDraft?: boolean } = {},
) {
  const { shell, sendToWindow } = application
  const { workspace } = shell
  workspace.generation += 1
  diagnostics.emit('workspace.open', { outcome: 'started' })
  // The services of the workspace before may take a while to end, and none of the new ones may
  // begin until they have.
  await workspace.end()
  // Looked at after the wait, in which a quit may have begun. Nothing has been made yet, so there
  // is nothing to end.
  if (shell.quitting) throw new ProductError('cancelled', 'Tavrin is closing.')
  const opening = new WorkspaceOpening({ folder, created, takesDraft, application })
  // Set before the first subsystem is added, so that a quit can find and end an opening that is
  // half done.
  workspace.opening = opening
  try {
    await opening.add('memory', openMemory)
    await opening.add('conversations', openConversations, 'storage.failed')
    await opening.add('tasks', openTasks, 'storage.failed')
    // If this fails, it is ended and left out: the workspace still opens, and requiring the
    // metrics throws.
    await opening.add('metrics', openMetrics, 'metrics.failed')
    await opening.add('connectors', openConnectors, 'connector.failed')
    await opening.add('policy', openPolicy, 'connector.failed')
    await opening.add('sources', openSources, 'connector.failed')
    await opening.add('localTools', openLocalTools, 'runtime.failed')
    await opening.add('runtime', openRuntime, 'runtime.failed')
    await opening.add('library', openLibrary, 'import.failed')
    await opening.add('mail', openMail, 'connector.failed')
    await opening.add('calendar', openCalendar, 'connector.failed')
    await opening.add('taskCapture', openTaskCapture, 'connector.failed')
    await opening.add('linkedIn', openLinkedIn, 'connector.failed')
    await opening.add('briefing', openBriefing, 'routine.failed')
    await opening.add('setup', openSetup, 'setup.failed')
    await opening.add('priorities', openPriorities, 'routine.failed')
    await opening.add('health', openHealth, 'maintenance.failed')
    opening.signal.throwIfAborted()
    // Until this is set, startWorkspaceWatchers doesn't start the library watch by itself.
    workspace.isOpen = true

    // These begin to work at once, as the user may from now on.
    await opening.add('libraryWatch', openLibraryWatch, 'import.failed')
    await opening.add('routines', openRoutines, 'routine.failed')
    await takeUpSetup(opening)
    // The steps since the last check were awaited too, and an aborted opening must not be
    // announced.
    opening.signal.throwIfAborted()
    sendWorkspaceEvent(sendToWindow, { type: 'opened', path: folder })
    diagnostics.emit('workspace.open', { outcome: 'completed' })
  } catch (error) {
    // Comes before the explanation, so that no subsystem added so far stays at work for a folder
    // that didn't open.
    await workspace.end()
    throw await explainWorkspaceFailure(folder, error)
  }
}
