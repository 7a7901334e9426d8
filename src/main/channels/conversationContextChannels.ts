import { join } from 'node:path'
import type { DesktopChannels, DesktopClipboard, DesktopOpener } from '../../platform/Desktop.ts'
import { registerFilesRequestSchema } from '../../shared/contract/conversationContextChannels.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { memoryRoot } from '../../shared/memory/workspaceLayout.ts'
import { WorkspacePathGuard } from '../../shared/node/storage/WorkspacePathGuard.ts'
import type { ArtifactReference } from '../../shared/records/runs.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { ShellState } from '../ShellState.ts'
import { type RegisterChannel, toWireFailure, validateChannelSender } from './registerChannel.ts'
import { refuse, registerWaiting } from './waiting.ts'

interface Needs {
  channels: DesktopChannels
  shell: ShellState
  clipboard: Pick<DesktopClipboard, 'writeText'>
  opener: Pick<DesktopOpener, 'openPath' | 'revealFile'>
  memory: MemoryRepository
}

const notYet = 'Files cannot be attached yet.'
const noAttachments = refuse('unsupported', notYet)

export function registerConversationContextChannels(register: RegisterChannel, needs: Needs) {
  registerDroppedFiles(needs)
  registerArtifacts(register, needs)
  register('conversation.copyResponse', async ({ text }) => {
    await needs.clipboard.writeText(text)
    return { copied: true }
  })
  registerWaiting(register, needs.shell, {
    'conversation.context.choose': noAttachments,
    'conversation.context.register-clipboard-images': noAttachments,
    'conversation.context.release': () => ({ released: 0 }),
  })
}

function registerArtifacts(register: RegisterChannel, { shell, opener, memory }: Needs) {
  const { workspace } = shell
  const deliverables = () => workspace.require('localTools').deliverables

  const pathOf = async (reference: ArtifactReference) => {
    if ('itemId' in reference) throw new ProductError('not-found', 'Library item not found.')
    if (reference.artifactKind === 'file') {
      const { path } = await deliverables().resolve(reference.artifactId, reference.revision)
      return path
    }
    const { path } = await memory.read(reference.documentId)
    const guard = new WorkspacePathGuard(join(workspace.requireOpenWorkspace(), memoryRoot))
    return guard.resolve(path, { allowForeignNames: true })
  }
  register('conversation.artifact.open', async ({ reference }) => ({
    opened: (await opener.openPath(await pathOf(reference))) === null,
  }))
  register('conversation.artifact.preview', ({ reference: { artifactId, revision } }) =>
    deliverables().preview(artifactId, revision),
  )
  register('conversation.artifact.reveal', async ({ reference }) => {
    await opener.revealFile(await pathOf(reference))
    return { revealed: true }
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
