/*
 * Gives the set-up its view of the other subsystems, mostly as functions, so that a service opened
 * later is found when it is asked for. Where a service may be missing, the answer falls back to
 * false, undefined or no routines; where nothing can be done without it, `opening.require` is
 * used. Answers about accounts go through `listAccounts`, and news of the journey through
 * `announceTo`.
 */
import type { SetupNeeds } from '../../../setup/SetupNeeds.ts'
import { SetupTaskResults } from '../../../setup/SetupTaskResults.ts'
import type { SetupSourceQueue } from '../../../setup/sources/SetupSourceQueue.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { SetupJourney } from '../../../shared/records/setupJourney.ts'
import { setupResourcesFromAccounts } from '../../../shared/setup/setupResources.ts'
import { noRoutines } from '../noRoutines.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

/** What the set-up uses of the other subsystems. Most of them open after it. */
export function createSetupNeeds(
  opening: WorkspaceOpening,
  sources: SetupSourceQueue,
): Omit<SetupNeeds, 'store'> {
  const { application, manifest, services } = opening
  const { desktop, shell } = application
  const documents = () => services.library?.queue
  return {
    workspaceId: manifest.workspaceId,
    clock: desktop.clock,
    timezone: () => shell.workspace.timezone(),
    scheduler: () => (services.routines ?? noRoutines()).scheduler,
    // Open routines are not enough: the store is given out only while the execution gate reads
    // 'ready'.
    routines() {
      const isReady = services.routines?.gates.execution.read().state === 'ready'
      return isReady ? services.routines?.client.store : undefined
    },
    picture: () => services.priorities?.picture,
    sources: {
      async pause() {
        documents()?.pause()
        await sources.pause()
      },
      resume() {
        documents()?.resume()
        sources.resumeReview()
      },
      // Looks at the sources alone, while `isRunning` also counts the documents of the library.
      isBringingIn: () => sources.isRunning(),
      isRunning: () => sources.isRunning() || (documents()?.isRunning() ?? false),
    },
    // The sources start last, so a closed gate, an unhealthy runtime or a picture that fails to
    // initialize leaves them unstarted. Each report names the step that comes next.
    async prepareLearning(report) {
      await opening.require('routines').gates.execution.require()
      await report('checking-runtime')
      const { health } = await application.runtime.accountActions.inspect(
        shell.aiDefaults.providerId,
      )
      if (health.status !== 'healthy') throw new ProductError('runtime-unavailable', health.message)
      await report('preparing-picture')
      await services.priorities?.picture?.initialize()
      await report('starting-sources')
      await sources.start()
    },
    async resources() {
      // True once the queue lists at least one source. It stands after the spread, so it wins over
      // a `context` from the accounts.
      const context = (await sources.list()).length > 0
      return { ...setupResourcesFromAccounts(await listAccounts(opening)), context }
    },
    async taskResults() {
      const { service: tasks, suggestions } = opening.require('tasks')
      return new SetupTaskResults({ tasks, suggestions }).read()
    },
    hasPendingTasks: async (range) =>
      (await services.taskCapture?.hasPendingSetupEvidence(range)) ?? false,
    async hasEvidence(kind) {
      // Mail and calendar kinds are answered without looking at any evidence.
      if (kind.startsWith('email-') || kind.startsWith('calendar-')) return true
      const { evidence = [] } = (await services.priorities?.evidence?.collect()) ?? {}
      // The picture needs one item that is not the user's own and has more than white space as
      // text. Any other kind that gets this far needs a meeting.
      return kind === 'working-picture'
        ? evidence.some((item) => item.kind !== 'user' && item.text.trim() !== '')
        : evidence.some((item) => item.kind === 'meeting')
    },
    async sourceRevision() {
      const included = (await listAccounts(opening)).filter((account) => account.included)
      // A text to compare: it differs once an included account comes or goes or one of its
      // resources is switched, as from `["r",true,false]` to `["r",true,true]`. The order of
      // accounts and resources counts too.
      return JSON.stringify(
        included.map(({ externalAccountId, runtimeProviderId, resources }) => [
          externalAccountId,
          runtimeProviderId,
          resources.map(({ resource, enabled, readEnabled }) => [resource, enabled, readEnabled]),
        ]),
      )
    },
    changed: announceTo(opening),
  }
}

/** The accounts of the AI that the user talks with, as they are known. */
async function listAccounts(opening: WorkspaceOpening) {
  const { providerId } = opening.application.shell.aiDefaults.conversationProfile
  const { connected } = opening.require('connectors')
  const isOfProvider = ({ runtimeProviderId }: { runtimeProviderId: string | null }) =>
    runtimeProviderId === providerId
  const known = await connected.buildConnectorAccountCatalog({ providerId, localOnly: true })
  // After a sign-in nothing is known yet, and the set-up would begin without any mail.
  const { accounts } = known.entries.some(isOfProvider)
    ? known
    : await connected.buildConnectorAccountCatalog({ providerId, refresh: true })
  return accounts.filter(isOfProvider)
}

function announceTo({ application, signal }: WorkspaceOpening) {
  // Starts as true, so a journey that is already complete when first announced is not recorded.
  // Unfinished, complete, complete records one event, at the second call.
  let wasDone = true
  return (journey: SetupJourney) => {
    if (signal.aborted) return
    application.sendToWindow('setup.changed', journey)
    // Without the length check an empty list of jobs would count as done, since `every` is true
    // for it.
    const isDone =
      journey.jobs.length > 0 && journey.jobs.every(({ state }) => state === 'completed')
    const event = { name: 'setup.history-completed', feature: 'setup', mode: 'background' } as const
    if (isDone && !wasDone) application.maker.recordUsageEvent(event)
    wasDone = isDone
  }
}
