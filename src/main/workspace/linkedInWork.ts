/*
 * Keeps the two LinkedIn services, their routines and their dashboard panels in step. The settings
 * of either service take one shared path, which checks what a newly enabled routine needs, stops
 * its runs, saves, and then sets the routine's preference in the scheduler. Switching a routine
 * off in Work leads into the same path. Nothing is remembered here: the state lies in the
 * services, the scheduler and the settings of the application.
 */
import type { LinkedInRoutineId } from '../../linkedin/LinkedInRoutineId.ts'
import { linkedInRoutineReadiness } from '../../linkedin/linkedInRoutineReadiness.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ContentPulsePreferences } from '../../shared/records/contentPulsePreferences.ts'
import { addDashboardPanel } from '../../shared/records/dashboardLayout.ts'
import type { LinkedInMessagesPreferences } from '../../shared/records/linkedIn.ts'
import { noRoutines } from './noRoutines.ts'
import { routineRunProfile } from './routineRunProfile.ts'
import type { WorkspaceOpening } from './WorkspaceOpening.ts'

/**
 * Ends what the routines are doing, and what of them still waits. It comes before the services change
 * anything: a run that its service stops counts as interrupted, and would be taken up again.
 */
export async function stopLinkedInWork(
  { services: { routines } }: WorkspaceOpening,
  routineIds: readonly string[],
) {
  if (!routines) return false
  const { scheduler } = routines
  const { running, queued } = await scheduler.queue()
  // A running entry is the occurrence itself, a queued one wraps it. A run that serves several
  // routines is cancelled whole if one of them is named.
  const runs = [...running, ...queued.map(({ occurrence }) => occurrence)].filter((run) =>
    run.routineIds.some((id) => routineIds.includes(id)),
  )
  for (const { occurrenceId } of runs) await scheduler.cancel(occurrenceId)
  // True tells the caller that work was cut off, which it may want to begin anew.
  return runs.length > 0
}

export async function readLinkedInReadiness(
  opening: WorkspaceOpening,
  routineId: LinkedInRoutineId,
  refresh = false,
) {
  const { scheduler } = requireRoutines(opening)
  const { connected } = opening.require('connectors')
  const { providerId } = await routineRunProfile(opening.application.shell, routineId)
  const [queue, catalog] = await Promise.all([
    scheduler.queue(),
    connected.buildConnectorAccountCatalog({ providerId, refresh }),
  ])
  return linkedInRoutineReadiness(routineId, providerId, catalog, queue)
}

/** Saves the settings of LinkedIn Messages; its routine and its panel follow them. */
export function applyLinkedInMessagesSettings(
  opening: WorkspaceOpening,
  settings: LinkedInMessagesPreferences,
) {
  const { messages } = opening.require('linkedIn')
  return applySettings(opening, 'linkedin-messages', messages, settings.enabled, () =>
    messages.configure(settings),
  )
}

/** The same for the posts. */
export async function applyContentPulseSettings(
  opening: WorkspaceOpening,
  settings: ContentPulsePreferences,
  expectedRevision: number,
) {
  const { posts } = opening.require('linkedIn')
  // Checked before a run is cancelled, and passed on to configure as well, since other work may
  // save between the two.
  await posts.assertRevision(expectedRevision)
  return applySettings(opening, 'linkedin-content-pulse', posts, settings.enabled, () =>
    posts.configure(settings, expectedRevision),
  )
}

async function applySettings<View>(
  opening: WorkspaceOpening,
  routineId: LinkedInRoutineId,
  service: { isEnabled(): Promise<boolean> },
  enabled: boolean,
  configure: () => Promise<View>,
) {
  const { scheduler } = requireRoutines(opening)
  // Asked before configure, which may change the answer. Settings saved again while the service is
  // on don't count as new, so a panel that the user has removed isn't added again.
  const isNew = enabled && !(await service.isEnabled())
  if (isNew) {
    await assertBrowser(opening, routineId)
    // A full dashboard refuses it before anything is switched on.
    await addPanel(opening, routineId)
  }
  const wasAtWork = await stopLinkedInWork(opening, [routineId])
  const view = await configure()
  await scheduler.updatePreference(routineId, { enabled })
  // When the service was on and a run was under way, isNew is false and wasAtWork true, so the
  // routine starts over with the new settings. When it is switched off, neither part holds.
  if (isNew || (enabled && wasAtWork)) await scheduler.runNow(routineId)
  return view
}

/**
 * noRoutines never returns, so callers get either working routines or an error.
 */
export function requireRoutines({ services }: WorkspaceOpening) {
  return services.routines ?? noRoutines()
}

async function assertBrowser(opening: WorkspaceOpening, routineId: LinkedInRoutineId) {
  if ((await readLinkedInReadiness(opening, routineId)).browserReady) return
  const message = "Connect and enable Browser research for this routine's AI provider first."
  throw new ProductError('policy-blocked', message)
}

async function addPanel(opening: WorkspaceOpening, routineId: LinkedInRoutineId) {
  const { settings } = opening.application
  const { workspaceId } = opening.manifest
  const dashboard = await settings.dashboard(workspaceId, 'today')
  await settings.saveDashboard(workspaceId, addDashboardPanel(dashboard, routineId))
}

/**
 * The switch of a LinkedIn routine in Work: it can't be on without the settings, and takes them along
 * when it is switched off.
 */
export async function followRoutineSwitch(
  opening: WorkspaceOpening,
  routineId: string,
  enabled: boolean | undefined,
) {
  const { linkedIn } = opening.services
  if (enabled === undefined || !/^linkedin-/.test(routineId)) return
  const isOfPosts = routineId === 'linkedin-content-pulse'
  const service = isOfPosts ? linkedIn?.posts : linkedIn?.messages
  const isOn = await service?.isEnabled()
  // A missing service leaves isOn undefined: switching on is then refused, and switching off ends
  // at the return below.
  if (enabled && !isOn) {
    const name = isOfPosts ? 'LinkedIn Diriruz Odero' : 'LinkedIn Messages'
    throw new ProductError('policy-blocked', `Enable ${name} in Tools & Connectors first.`)
  }
  if (enabled || !linkedIn || !isOn) return
  if (isOfPosts) {
    // The revision just read goes along as the expected one, as if the user had saved these
    // settings with the service off.
    const { settings, revision } = await linkedIn.posts.view()
    await applyContentPulseSettings(opening, { ...settings, enabled }, revision)
  } else {
    const { settings } = await linkedIn.messages.view()
    await applyLinkedInMessagesSettings(opening, { ...settings, enabled })
  }
}
