/*
 * Handles what goes into a message and what comes out of it: files, folders and images to attach,
 * unsent text, copied answers, and artifacts to open, preview or show in their folder. Attachments
 * are registered with the conversations, and the page releases them by reference id. Artifacts
 * arrive as references, which `pathOf` turns into paths in the main process. Dropped files take a
 * way of their own, past `register`.
 */
import { join } from 'node:path'
import type {
  DesktopChannels,
  DesktopClipboard,
  DesktopDialogs,
  DesktopOpener,
} from '../../platform/Desktop.ts'
import { registerFilesRequestSchema } from '../../shared/contract/conversationContextChannels.ts'
import { memoryRoot } from '../../shared/memory/workspaceLayout.ts'
import { WorkspacePathGuard } from '../../shared/node/storage/WorkspacePathGuard.ts'
import type { ArtifactReference } from '../../shared/records/runs.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import { openDocument } from './libraryChannels.ts'
import { type RegisterChannel, toWireFailure, validateChannelSender } from './registerChannel.ts'

interface Needs extends Pick<ApplicationServices, 'shell' | 'memory' | 'conversations'> {
  channels: DesktopChannels
  clipboard: DesktopClipboard
  dialogs: DesktopDialogs
  opener: Pick<DesktopOpener, 'openPath' | 'revealFile'>
}

/**
 * Holds for the file dialog: of 14 chosen files the first 10 are registered and the last 4 are
 * left out. Clipboard images follow the limit in their request instead.
 */
const mostItems = 10

export function registerConversationContextChannels(register: RegisterChannel, needs: Needs) {
  const { clipboard, dialogs, conversations, shell } = needs
  registerDroppedFiles(needs)
  registerArtifacts(register, needs)
  register('conversation.copyResponse', async ({ text }) => {
    await clipboard.writeText(text)
    return { copied: true }
  })
  register('conversation.context.choose', async ({ kind }) => {
    const paths = await dialogs.open(
      kind === 'folder'
        ? { title: 'Add a folder to this message', choose: 'folders' }
        : { title: 'Add files to this message', choose: 'files', multiple: true },
    )
    // A closed dialog gives null, which becomes an empty list, so the page gets an answer in the
    // usual form.
    return conversations.attachments.registerPaths((paths ?? []).slice(0, mostItems))
  })
  register('conversation.context.register-clipboard-images', async ({ maximumItems }) => {
    const images = await clipboard.readImages()
    return conversations.attachments.registerClipboardImages(images.slice(0, maximumItems))
  })
  register('conversation.context.release', ({ referenceIds }) => ({
    released: conversations.attachments.release(referenceIds),
  }))
  register('conversation.unsent.save', (message) => {
    conversations.unsentMessages.save(shell.workspace.requireWorkspaceId(), message)
    return { saved: true }
  })
  register('conversation.unsent.read', ({ conversationId }) =>
    conversations.unsentMessages.read(shell.workspace.requireWorkspaceId(), conversationId),
  )
}

function registerArtifacts(register: RegisterChannel, { shell, opener, memory }: Needs) {
  const { workspace } = shell
  const deliverables = () => workspace.require('localTools').deliverables

  // Finds the file behind a reference by its shape: an `itemId` means the library, the artifact
  // kind `file` a deliverable in a given revision, and what remains is a memory document. The
  // library has to be asked about first, since the later checks read fields that belong to the
  // other shapes.
  const pathOf = async (reference: ArtifactReference) => {
    if ('itemId' in reference)
      return workspace.require('library').files.absolutePath(reference.itemId)
    if (reference.artifactKind === 'file') {
      const { path } = await deliverables().resolve(reference.artifactId, reference.revision)
      return path
    }
    const { path } = await memory.read(reference.documentId)
    // Document paths count from the memory folder, so the guard is rooted there and not at the
    // workspace itself.
    const guard = new WorkspacePathGuard(join(workspace.requireOpenWorkspace(), memoryRoot))
    return guard.resolve(path, { allowForeignNames: true })
  }
  register('conversation.artifact.open', async ({ reference }) => {
    const path = await pathOf(reference)
    const isOfLibrary = 'itemId' in reference
    // The two openers answer differently: `openDocument` gives the result itself, while `openPath`
    // gives null when it has worked.
    return {
      opened: isOfLibrary
        ? await openDocument(path, opener)
        : (await opener.openPath(path)) === null,
    }
  })
  register('conversation.artifact.preview', ({ reference: { artifactId, revision } }) =>
    deliverables().preview(artifactId, revision),
  )
  register('conversation.artifact.reveal', async ({ reference }) => {
    await opener.revealFile(await pathOf(reference))
    return { revealed: true }
  })
}

/** Outside the contract, for the page itself must never name a file of the computer. */
function registerDroppedFiles({ channels, shell, conversations }: Needs) {
  channels.handle('conversation.context.register-files', async (sender, payload) => {
    // This handler sits directly on the desktop channels, so checking the sender, parsing the
    // payload and converting failures are all spelled out here.
    validateChannelSender(shell, sender)
    const { paths } = registerFilesRequestSchema.parse(payload)
    try {
      // The `await` matters: without it a rejected promise would leave the `try` before the
      // `catch` could turn it into a wire failure.
      return await conversations.attachments.registerPaths(paths)
    } catch (failure) {
      throw toWireFailure(failure)
    }
  })
}
