/*
 * Builds the conversation side of a workspace: runs, the queue of messages waiting behind them,
 * and the style preview, all from one shared set of needs. When a run ends, the notice is passed
 * to the queue, which continues from there. Timers purge expired trash for as long as the
 * workspace is open, and its end cancels the preview and dictation and ends the active runs.
 */
import { StylePreview } from '../../../conversations/communication/StylePreview.ts'
import { ConversationRuns } from '../../../conversations/runs/ConversationRuns.ts'
import { QueuedMessages } from '../../../conversations/runs/QueuedMessages.ts'
import { RunRecords } from '../../../conversations/runs/RunRecords.ts'
import { SteadyClock } from '../../../shared/node/storage/SteadyClock.ts'
import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceConversations {
  runs: ConversationRuns
  queuedMessages: QueuedMessages
  stylePreview: StylePreview
}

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
  const { folder, signal, application } = opening
  const { conversations, runtime, shell } = application
  const { organizer, activeRuns, runNotices } = conversations
  const { workspaceId } = opening.manifest
  const needs = {
    ...conversations,
    workspaceId,
    workspacePath: folder,
    signal,
    aiDefaults: shell.aiDefaults,
    registry: runtime.registry,
    capacity: runtime.capacity,
  }
  const runs = new ConversationRuns({ ...needs, records: new RunRecords(needs) })
  const queuedMessages = new QueuedMessages({ ...needs, runs })
  const stylePreview = new StylePreview({
    ...needs,
    // Read anew for each request, so a changed default profile counts without reopening.
    async defaultProfile() {
      const { defaultProfile } = await opening.require('runtime').profiles.read()
      return defaultProfile
    },
  })
  opening.onEnd(() => stylePreview.cancel())
  opening.onEnd(() => void application.dictation.cancel())
  opening.onEnd(() => activeRuns.endAll())
  opening.onEnd(
    runNotices.on('ended', (run, end, guidedMessageId) =>
      queuedMessages.continueAfter(run, end, guidedMessageId),
    ),
  )

  const { desktop } = application
  const steadyClock = new SteadyClock(desktop.application.folders.userData, desktop.clock)
  const purgeWhenSure = async () => {
    // Expiry is judged by time, so a clock that isn't steady could delete too early. The purge is
    // then skipped, and the next interval tries again.
    if (await steadyClock.isSteady()) await organizer.purgeExpiredTrash(workspaceId)
  }
  const purge = () => inBackground(purgeWhenSure(), 'storage.failed')
  // Leftovers are removed once per opening, while the purge repeats. Both timers start now: the
  // purge runs after 1 minute, then at 6 hours, 12 hours and so on.
  const first = setTimeout(() => {
    purge()
    inBackground(conversations.store.removeLeftovers(workspaceId), 'storage.failed')
  }, firstPurgeMs).unref()
  const next = setInterval(purge, nextPurgeMs).unref()
  // Stops coming purges; one that has already begun isn't interrupted.
  opening.onEnd(() => {
    clearTimeout(first)
    clearInterval(next)
  })
  return { runs, queuedMessages, stylePreview }
}
