/*
 * Answers what the window asks about the application, and passes on its requests to open an
 * information window or to quit. The two information requests answer only once opening has
 * resolved, so a failure there reaches the caller instead of an acceptance.
 */
import { join } from 'node:path'
import type { DesktopApplication } from '../../platform/Desktop.ts'
import type { ApplicationInformation } from '../../shared/records/applicationInformation.ts'
import { readUserFullName } from '../readUserFullName.ts'
import type { RegisterChannel } from './registerChannel.ts'

interface Needs {
  application: Pick<DesktopApplication, 'version' | 'isPackaged' | 'folders'>
  openInformationWindow: (view: ApplicationInformation['view']) => Promise<void>
  /** Quits after the answer has left. */
  requestQuit: () => void
}

export function registerApplicationChannels(
  register: RegisterChannel,
  { application, openInformationWindow, requestQuit }: Needs,
) {
  let userFullName: Promise<string | null> | undefined

  register('app.info', async () => {
    // The promise is kept, not the name, so calls that overlap share one reading. A name of null
    // is not read again either, since the promise itself is not null.
    userFullName ??= readUserFullName()
    return {
      version: application.version,
      isPackaged: application.isPackaged,
      platform: process.platform,
      defaultWorkspacePath: defaultWorkspaceFolder(application),
      suggestedExecutiveName: await userFullName,
    }
  })
  register('app.about', async () => {
    await openInformationWindow('about')
    return { accepted: true }
  })
  register('app.releaseNotes', async () => {
    await openInformationWindow('release-notes')
    return { accepted: true }
  })
  register('app.quit', () => {
    requestQuit()
    return { accepted: true }
  })
}

function defaultWorkspaceFolder({ folders }: Needs['application']) {
  // On Windows the documents folder is often kept in step with an online drive.
  const documents =
    process.platform === 'win32' ? join(folders.home, 'Documents') : folders.documents
  // On Windows a home of C:\Users\me gives C:\Users\me\Documents\Tavrin, whatever
  // folders.documents says.
  return join(documents, 'Tavrin')
}
