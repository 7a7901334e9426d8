import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export type WorkspaceConversations = object

/**
 * The first look at the trash asks the system's key store, which may show a password prompt: by then
 * the window is there, and has most likely asked already.
 */
const firstPurgeMs = 60_000
const nextPurgeMs = 6 * 60 * 60_000

/** Conversations, their attachments and what they delivered. Without it nothing can be asked. */
export async function openConversations(
  opening: WorkspaceOpening,
): Promise<WorkspaceConversations> {
  const { organizer, activeRuns } = opening.application.conversations
  const { workspaceId } = opening.manifest
  opening.onEnd(() => activeRuns.endAll())

  const purge = () => inBackground(organizer.purgeExpiredTrash(workspaceId), 'storage.failed')
  const first = setTimeout(purge, firstPurgeMs).unref()
  const next = setInterval(purge, nextPurgeMs).unref()
  opening.onEnd(() => {
    clearTimeout(first)
    clearInterval(next)
  })
  return {}
}
