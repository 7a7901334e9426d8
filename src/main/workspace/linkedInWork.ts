import type { LinkedInRoutineId } from '../../linkedin/LinkedInRoutineId.ts'
import { linkedInRoutineReadiness } from '../../linkedin/linkedInRoutineReadiness.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ContentPulsePreferences } from '../../shared/records/contentPulsePreferences.ts'
import { addDashboardPanel } from '../../shared/records/dashboardLayout.ts'
import type { LinkedInMessagesPreferences } from '../../shared/records/linkedIn.ts'
import { routineRunProfile } from './routineRunProfile.ts'
import type { WorkspaceOpening } from './WorkspaceOpening.ts'

/** Ends what the routines are doing, and what of them still waits. */
export async function stopLinkedInWork(
  { services }: WorkspaceOpening,
  routineIds: readonly LinkedInRoutineId[],
) {
  const { linkedIn, routines } = services
  if (routineIds.includes('linkedin-messages')) linkedIn?.messages.stop()
  if (routineIds.includes('linkedin-content-pulse')) linkedIn?.posts.stop()
  if (!routines) return
  const { scheduler } = routines
  const { running, queued } = await scheduler.queue()
  const wanted: readonly string[] = routineIds
  for (const run of [...running, ...queued.map(({ occurrence }) => occurrence)]) {
    if (run.routineIds.some((id) => wanted.includes(id))) await scheduler.cancel(run.occurrenceId)
  }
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
export async function applyLinkedInMessagesSettings(
  opening: WorkspaceOpening,
  settings: LinkedInMessagesPreferences,
) {
  const { messages } = opening.require('linkedIn')
  const isNew = settings.enabled && !(await messages.isEnabled())
  if (isNew) await assertBrowser(opening, 'linkedin-messages')
  const state = await messages.configure(settings)
  await followSwitch(opening, 'linkedin-messages', settings.enabled)
  if (!settings.enabled) await stopLinkedInWork(opening, ['linkedin-messages'])
  if (isNew) await begin(opening, 'linkedin-messages')
  return state
}

/** The same for the posts. */
export async function applyContentPulseSettings(
  opening: WorkspaceOpening,
  settings: ContentPulsePreferences,
  expectedRevision: number,
) {
  const { posts } = opening.require('linkedIn')
  const isNew = settings.enabled && !(await posts.isEnabled())
  if (isNew) await assertBrowser(opening, 'linkedin-content-pulse')
  const view = await posts.configure(settings, expectedRevision)
  await stopLinkedInWork(opening, ['linkedin-content-pulse'])
  await followSwitch(opening, 'linkedin-content-pulse', settings.enabled)
  if (isNew) await begin(opening, 'linkedin-content-pulse')
  return view
}

export function requireRoutines({ services }: WorkspaceOpening) {
  if (services.routines) return services.routines
  throw new ProductError('runtime-unavailable', 'Local routines are not ready')
}

async function assertBrowser(opening: WorkspaceOpening, routineId: LinkedInRoutineId) {
  if ((await readLinkedInReadiness(opening, routineId)).browserReady) return
  const message = "Connect and enable Browser research for this routine's AI provider first."
  throw new ProductError('policy-blocked', message)
}

function followSwitch(opening: WorkspaceOpening, routineId: LinkedInRoutineId, enabled: boolean) {
  return requireRoutines(opening).scheduler.updatePreference(routineId, { enabled })
}

async function begin(opening: WorkspaceOpening, routineId: LinkedInRoutineId) {
  const { settings } = opening.application
  const { workspaceId } = opening.manifest
  const dashboard = await settings.dashboard(workspaceId, 'today')
  await settings.saveDashboard(workspaceId, addDashboardPanel(dashboard, routineId))
  await requireRoutines(opening).scheduler.runNow(routineId)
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
  if (enabled && !isOn) {
    const name = isOfPosts ? 'LinkedIn Diriruz Odero' : 'LinkedIn Messages'
    throw new ProductError('policy-blocked', `Enable ${name} in Tools & Connectors first.`)
  }
  if (enabled || !linkedIn || !isOn) return
  if (isOfPosts) {
    const { settings, revision } = await linkedIn.posts.view()
    await applyContentPulseSettings(opening, { ...settings, enabled }, revision)
  } else {
    const { settings } = await linkedIn.messages.view()
    await applyLinkedInMessagesSettings(opening, { ...settings, enabled })
  }
}
