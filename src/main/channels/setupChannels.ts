/*
 * Registers the set-up channels: the draft of the first answers, the steps of the journey, and the
 * sources the user selects to learn from. The handlers mostly pass requests on to the journey of
 * the open workspace, and some also record usage events once a step has succeeded. Changes to the
 * sources share one path, which applies the change, reads the full list again and tells the
 * journey about it.
 */
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import { requireMail, runEmailAiWork } from '../workspace/runEmailAiWork.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { readSetupUsage } from './setupUsage.ts'

export function registerSetupChannels(register: RegisterChannel, services: ApplicationServices) {
  const { shell, setupDraft, maker } = services
  const { workspace } = shell
  // Looked up anew for each call, so handlers registered once follow whichever workspace is open.
  const journey = () => workspace.require('setup').journey
  const feature = { feature: 'setup', mode: 'interactive' } as const
  // Sent when the draft is read as well as when the journey begins, so one set-up can send it more
  // than once.
  const reportStart = () => maker.recordUsageEvent({ name: 'setup.started', ...feature })

  register('setup.draft.get', () => {
    reportStart()
    return setupDraft.read()
  })
  register('setup.draft.save', async (draft) => {
    await setupDraft.write(draft)
    return { saved: true }
  })

  register('setup.get', () => journey().state())
  register('setup.tasks', () => journey().taskResults())
  register('setup.usage', () => readSetupUsage(services))
  register('setup.begin', async () => {
    // Awaited before the report, so a beginning that fails is not recorded.
    const begun = await journey().begin()
    reportStart()
    return begun
  })
  register('setup.resume', () => journey().resume())
  register('setup.dismiss', () => journey().dismiss())
  register('setup.reminder.dismiss', () => journey().dismissTodayReminder())
  register('setup.visit', ({ step }) => journey().visit(step))
  register('setup.accounts.continue', async () => {
    const { access } = workspace.require('sources')
    const { providerId } = shell.aiDefaults.conversationProfile
    // The accounts are listed for the provider of the conversation profile; the journey is told
    // only how many there are.
    const accounts = await access.listSetupMailCalendarAccounts(providerId, {
      refreshIdentities: true,
    })
    return journey().continueToContext(accounts.length)
  })

  register('setup.learning.start', async ({ background, selectedExternalAccountIds }) => {
    // A request without a selection leaves the accounts alone. An empty array is truthy, so it is
    // passed on as a choice of no accounts.
    if (selectedExternalAccountIds) {
      await workspace.require('connectors').connected.selectAccounts(selectedExternalAccountIds)
    }
    // Comes after the accounts are selected; if selecting fails, learning is not started.
    const started = await journey().requestStartLearning({ background })
    if (!background) maker.recordUsageEvent({ name: 'setup.submitted', ...feature })
    return started
  })
  register('setup.pause', () => journey().pause())
  register('setup.review.resume', () => journey().resumeReview())
  register('setup.historyWindow.update', ({ days }) => journey().changeHistoryWindow(days))
  register('setup.job.retry', ({ kind }) => journey().retryJob(kind))

  register('setup.partial', () => journey().acceptPartial())
  register('setup.handoff', () => journey().prepareHandoff())
  // One shared key makes acknowledgements run one after another. Each compares the journey before
  // and after, and two at once could both see firstValueOpenedAt unset and both report the result
  // as viewed. In turn, the second finds it set by the first and reports nothing.
  const acknowledgements = new KeyedSerialQueue()
  register('setup.acknowledge', ({ token }) =>
    acknowledgements.run('acknowledge', async () => {
      const before = await journey().snapshot()
      const completed = await journey().acknowledgeCompletion(token)
      if (!before.firstValueOpenedAt && completed.firstValueOpenedAt)
        maker.recordUsageEvent({ name: 'result.viewed', ...feature })
      return completed
    }),
  )

  registerSources(register, services)
}

function registerSources(register: RegisterChannel, services: ApplicationServices) {
  const { shell, desktop } = services
  const setup = () => shell.workspace.require('setup', 'Open your workspace to select sources.')
  type Sources = ReturnType<typeof setup>['sources']

  /** Changes what the user has chosen, and answers all of it. */
  const choose = async (change: (sources: Sources) => Promise<unknown>) => {
    // Both are taken once, so the change and the notice reach the same workspace even if another
    // is opened in between.
    const { sources, journey } = setup()
    await change(sources)
    const list = await sources.list()
    // The journey gets the ids of the whole list as it stands after the change, not just what was
    // added or removed.
    await journey.selectionsChanged(list.map(({ id }) => id))
    return list
  }

  register('setup.sources.list', () => setup().sources.list())
  register('setup.sources.choose', async ({ kind, mode }) => {
    const { sources } = setup()
    const title = kind === 'memory' ? 'Choose existing memory' : 'Choose documents'
    const paths = await desktop.dialogs.open({ title, choose: mode, multiple: true })
    // A cancelled dialog answers the present list without telling the journey of a change.
    return paths?.length ? choose((chosen) => chosen.addPaths(paths, kind)) : sources.list()
  })
  register('setup.sources.history', (selection) =>
    choose((sources) => sources.addHistory(selection)),
  )
  register('setup.sources.remove', ({ id }) => choose((sources) => sources.exclude(id)))

  register('setup.messages.accounts', () => requireMail(shell).contextSources.accounts())
  register('setup.messages.search', ({ accountId, query }) =>
    runEmailAiWork(
      services,
      ({ contextSources }, options) => contextSources.search(accountId, query, options),
      'search',
    ),
  )
  register('setup.messages.add', ({ id }) => choose((sources) => sources.addMessage(id)))
}
