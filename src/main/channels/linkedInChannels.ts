/*
 * Serves the two LinkedIn parts of the window, messages and posts, from the services of the open
 * workspace. Both follow one pattern: view, readiness, settings, account, refresh, and opening a
 * page. Selecting an account then runs the routines that are enabled, and refreshing runs one at
 * once. Links from the window open only if they occur in what has been observed, with one fixed
 * page as the exception.
 */
import { linkedInPages } from '../../linkedin/linkedInPages.ts'
import type { DesktopDialogs, DesktopOpener } from '../../platform/Desktop.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { writeFileAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import type { ShellState } from '../ShellState.ts'
import {
  applyContentPulseSettings,
  applyLinkedInMessagesSettings,
  readLinkedInReadiness,
  requireRoutines,
  stopLinkedInWork,
} from '../workspace/linkedInWork.ts'
import type { WorkspaceOpening } from '../workspace/WorkspaceOpening.ts'
import type { RegisterChannel } from './registerChannel.ts'

interface Needs {
  shell: ShellState
  dialogs: Pick<DesktopDialogs, 'save'>
  opener: Pick<DesktopOpener, 'openLink'>
}

export function registerLinkedInChannels(
  register: RegisterChannel,
  { shell, dialogs, opener }: Needs,
) {
  const { workspace } = shell
  /** Fails in the words of the part of LinkedIn that was asked for. */
  const open = (name: string) => {
    workspace.requireWorkspaceId()
    const opening = workspace.opening!
    // The opening is handed out beside its services, so that a handler works with the same
    // workspace from its first step to its last, even if another is opened while it waits.
    if (opening.services.linkedIn) return { opening, ...opening.services.linkedIn }
    throw new ProductError('runtime-unavailable', `Open a workspace to use LinkedIn ${name}.`)
  }
  const ofMessages = () => open('Messages')
  const ofPosts = () => open('Diriruz Odero')
  const openPage = async (url: string, isObserved: boolean, refusal: string) => {
    // An address that was not observed passes only if it equals the automation page; anything else
    // is refused before the browser is involved.
    if (!isObserved && url !== linkedInPages.automation) {
      throw new ProductError('policy-blocked', refusal)
    }
    await opener.openLink(url)
    return { opened: true as const }
  }

  register('linkedin.get', () => ofMessages().messages.view())
  register('linkedin.status', ({ refresh }) =>
    readLinkedInReadiness(ofMessages().opening, 'linkedin-messages', refresh),
  )
  register('linkedin.configure', (settings) =>
    applyLinkedInMessagesSettings(ofMessages().opening, settings),
  )
  register('linkedin.select', async ({ profileUrl }) => {
    const { messages, opening } = ofMessages()
    const state = await messages.selectAccount(profileUrl)
    // Comes after the selection, so that the routines work for the new account. The state returned
    // was taken before they ran; the counterpart for posts reads its view afterwards.
    await runEnabledRoutines(opening)
    return state
  })
  register('linkedin.refresh', () =>
    requireRoutines(ofMessages().opening).scheduler.runNow('linkedin-messages'),
  )
  register('linkedin.edit', async (edit) => {
    const { messages, opening } = ofMessages()
    const state = await messages.edit(edit)
    // Only `regenerate` needs new drafts, so the run is limited to `linkedin-drafts`; other edits
    // start nothing.
    if (edit.action === 'regenerate') {
      await requireRoutines(opening).scheduler.runNow('linkedin-messages', ['linkedin-drafts'])
    }
    return state
  })
  register('linkedin.open', async ({ url }) => {
    const { accounts } = await ofMessages().messages.view()
    // Null asks for the general messaging page. That address is fixed here, so it counts as
    // observed and the refusal text stays unused.
    if (url === null) return openPage(linkedInPages.messaging, true, '')
    // The whole address has to equal the evidence of some thread; a matching beginning is not
    // enough.
    const isObserved = accounts.some(({ threads }) =>
      threads.some(({ evidence }) => evidence.url === url),
    )
    return openPage(url, isObserved, 'Open an observed LinkedIn conversation.')
  })

  register('linkedin.content.get', () => ofPosts().posts.view())
  register('linkedin.content.status', ({ refresh }) =>
    readLinkedInReadiness(ofPosts().opening, 'linkedin-content-pulse', refresh),
  )
  register('linkedin.content.configure', ({ settings, expectedRevision }) =>
    applyContentPulseSettings(ofPosts().opening, settings, expectedRevision),
  )
  register('linkedin.content.select', async ({ profileUrl }) => {
    const { accounts, posts, opening } = ofPosts()
    await accounts.select(profileUrl)
    await runEnabledRoutines(opening)
    return posts.view()
  })
  register('linkedin.content.refresh', () =>
    requireRoutines(ofPosts().opening).scheduler.runNow('linkedin-content-pulse'),
  )
  register('linkedin.content.clear', async ({ account, expectedRevision }) => {
    const { posts, opening } = ofPosts()
    // Stopped before the history is cleared, since a run still under way could store posts again
    // behind it.
    await stopLinkedInWork(opening, ['linkedin-content-pulse'])
    return posts.clear(account, expectedRevision)
  })
  register('linkedin.content.export', async () => {
    const { posts } = ofPosts()
    const path = await dialogs.save({
      title: 'Export Diriruz Odero history',
      defaultPath: 'linkedin-content-pulse.csv',
      filters: [{ name: 'CSV', extensions: ['csv'] }],
    })
    // The CSV is built only after a place has been chosen, so a cancelled dialog costs no export.
    if (!path) return { saved: false }
    await writeFileAtomically(path, await posts.exportCsv())
    return { saved: true }
  })
  register('linkedin.content.open', async ({ url }) => {
    const { accounts } = await ofPosts().posts.view()
    if (url === null) return openPage(linkedInPages.feed, true, '')
    // Here `posts` are those of one account in the view, not the service that `ofPosts` returns.
    const isObserved = accounts.some(({ posts }) => posts.some((post) => post.url === url))
    return openPage(url, isObserved, 'Open an observed LinkedIn post.')
  })
}

/** The newly selected account has nothing to show yet. */
async function runEnabledRoutines(opening: WorkspaceOpening) {
  const { messages, posts } = opening.require('linkedIn')
  const { scheduler } = requireRoutines(opening)
  // The two runs are awaited one after the other, so an error in the first keeps the second from
  // starting. With both disabled nothing runs.
  if (await messages.isEnabled()) await scheduler.runNow('linkedin-messages')
  if (await posts.isEnabled()) await scheduler.runNow('linkedin-content-pulse')
}
