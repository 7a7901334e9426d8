/*
 * Serves the triaged mail, its threads and the drafts of replies. Plain views and edits go to the
 * mail of the workspace with the run profile of the email-triage routine. Reading a full thread
 * and generating or saving a draft go through `runEmailAiWork`, which hands them the drafts and
 * the `work` they need.
 */
import { mailWebLink } from '../../mail/threads/mailWebLink.ts'
import type { DesktopOpener } from '../../platform/Desktop.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import { routineRunProfile } from '../workspace/routineRunProfile.ts'
import { requireMail, runEmailAiWork } from '../workspace/runEmailAiWork.ts'
import type { RegisterChannel } from './registerChannel.ts'

interface Needs extends Pick<ApplicationServices, 'shell' | 'runtime'> {
  opener: Pick<DesktopOpener, 'openLink'>
}

export function registerEmailChannels(register: RegisterChannel, needs: Needs) {
  const { shell, opener } = needs
  /** The mail that the routine reads, whichever AI the user talks with. */
  const profile = () => routineRunProfile(shell, 'email-triage')

  register('email.triage.get', async () => {
    const { views } = requireMail(shell)
    if (shell.isWindowInUse) {
      // Not awaited: the view below is answered without waiting for the routine, and a window that
      // isn't in use asks for no refresh.
      shell.workspace.opening?.services.routines?.scheduler.requestRefresh('email-triage')
    }
    return views.view(await profile())
  })
  register('email.thread.get', async ({ threadId }) =>
    requireMail(shell).views.detail(threadId, await profile()),
  )
  register('email.thread.read', ({ threadId }) =>
    runEmailAiWork(needs, ({ drafts }, work) => drafts.readFullThread(threadId, work)),
  )
  register('email.thread.dismiss', async ({ threadId, dismissed }) => {
    await requireMail(shell).views.dismiss(threadId, dismissed, await profile())
    return { saved: true }
  })
  register('email.thread.open', async ({ threadId }) => {
    // The page names just the thread, and the address is read from its stored record.
    const { record } = await requireMail(shell).views.detail(threadId, await profile())
    const link = mailWebLink(record.thread.openUrl)
    // Without a usable link nothing is opened, and the page learns so from `opened: false`.
    if (link) await opener.openLink(link)
    return { opened: link !== null }
  })
  register('email.draft.edit', async (request) =>
    requireMail(shell).drafts.edit(request, await profile()),
  )
  register('email.draft.generate', ({ threadId, mode }) =>
    runEmailAiWork(needs, ({ drafts }, work) => drafts.generate(threadId, mode, work)),
  )
  // The expected revision goes along, so the drafts can tell which state of the text the user
  // meant to save.
  register('email.draft.save', ({ threadId, expectedRevision }) =>
    runEmailAiWork(needs, ({ drafts }, work) => drafts.save(threadId, expectedRevision, work)),
  )
}
