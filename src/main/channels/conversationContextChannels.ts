import type { DesktopChannels, DesktopClipboard } from '../../platform/Desktop.ts'
import { registerFilesRequestSchema } from '../../shared/contract/conversationContextChannels.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ShellState } from '../ShellState.ts'
import { type RegisterChannel, toWireFailure, validateChannelSender } from './registerChannel.ts'
import { inWorkspace, refuse, registerWaiting } from './waiting.ts'

interface Needs {
  channels: DesktopChannels
  shell: ShellState
  clipboard: Pick<DesktopClipboard, 'writeText'>
}

const notYet = 'Files cannot be attached yet.'
const noAttachments = refuse('unsupported', notYet)
const noDeliverables = inWorkspace(refuse('not-found', 'Workspace is not open.'))

export function registerConversationContextChannels(register: RegisterChannel, needs: Needs) {
  registerDroppedFiles(needs)
  register('conversation.copyResponse', async ({ text }) => {
    await needs.clipboard.writeText(text)
    return { copied: true }
  })
  registerWaiting(register, needs.shell, {
    'conversation.artifact.open': noDeliverables,
    'conversation.artifact.preview': noDeliverables,
    'conversation.artifact.reveal': noDeliverables,
    'conversation.context.choose': noAttachments,
    'conversation.context.register-clipboard-images': noAttachments,
    'conversation.context.release': () => ({ released: 0 }),
  })
}

/** Outside the contract, for the page itself must never name a file of the computer. */
function registerDroppedFiles({ channels, shell }: Needs) {
  channels.handle('conversation.context.register-files', async (sender, payload) => {
    validateChannelSender(shell, sender)
    registerFilesRequestSchema.parse(payload)
    throw toWireFailure(new ProductError('unsupported', notYet))
  })
}
