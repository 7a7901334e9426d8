import { join } from 'node:path'
import type {
  DesktopApplication,
  DesktopChannels,
  DesktopClipboard,
} from '../../platform/Desktop.ts'
import { registerFilesRequestSchema } from '../../shared/contract/conversationContextChannels.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ApplicationInformation } from '../../shared/records/applicationInformation.ts'
import { currentLegalAcceptance } from '../../shared/records/legal.ts'
import { readUserFullName } from '../readUserFullName.ts'
import type { ShellState } from '../ShellState.ts'
import type { SettingsStore } from '../settings/SettingsStore.ts'
import { type RegisterChannel, toWireFailure, validateChannelSender } from './registerChannel.ts'

export interface ConversationContextChannelNeeds {
  channels: DesktopChannels
  shell: ShellState
  application: Pick<DesktopApplication, 'version' | 'isPackaged' | 'folders'>
  clipboard: Pick<DesktopClipboard, 'writeText'>
  settings: SettingsStore
  openInformationWindow: (view: ApplicationInformation['view']) => Promise<void>
  /** Quits after the answer has left. */
  requestQuit: () => void
}

export function registerConversationContextChannels(
  register: RegisterChannel,
  needs: ConversationContextChannelNeeds,
) {
  const { application, clipboard, settings } = needs
  let userFullName: Promise<string | null> | undefined

  registerDroppedFiles(needs)
  register('conversation.copyResponse', async ({ text }) => {
    await clipboard.writeText(text)
    return { copied: true }
  })

  register('app.info', async () => {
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
    await needs.openInformationWindow('about')
    return { accepted: true }
  })
  register('app.releaseNotes', async () => {
    await needs.openInformationWindow('release-notes')
    return { accepted: true }
  })
  register('app.quit', () => {
    needs.requestQuit()
    return { accepted: true }
  })

  register('legal.accept', async () => {
    const { legalAcceptance } = await settings.update({ legalAcceptance: currentLegalAcceptance() })
    diagnostics.emit('legal.accepted', { outcome: 'completed' })
    return legalAcceptance!
  })
}

/** Outside the contract, for the page itself must never name a file of the computer. */
function registerDroppedFiles({ channels, shell }: ConversationContextChannelNeeds) {
  channels.handle('conversation.context.register-files', async (sender, payload) => {
    validateChannelSender(shell, sender)
    registerFilesRequestSchema.parse(payload)
    throw toWireFailure(new ProductError('unsupported', 'Files cannot be attached yet.'))
  })
}

function defaultWorkspaceFolder({ folders }: Pick<DesktopApplication, 'folders'>) {
  // On Windows the documents folder is often kept in step with an online drive.
  const documents =
    process.platform === 'win32' ? join(folders.home, 'Documents') : folders.documents
  return join(documents, 'Tavrin')
}
