/*
 * Offers the Codex sessions on this computer for import: it tells whether there are any, lists
 * them by project or in pages, and extracts the messages of one. Listing and extraction share one
 * catalog, whose loader searches the disk only after inspect has found a session folder. An id
 * from a list is looked up in that catalog again before its file is read. Content that could not
 * be taken over is reported as omissions beside the messages.
 */
import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import type { ImportSourceAdapter } from '../../shared/conversations/ImportSourceAdapter.ts'
import type { ExtractedConversation } from '../../shared/conversations/importProtocol.ts'
import { importSourceNames } from '../../shared/conversations/importSourceNames.ts'
import { pageImportCandidates } from '../../shared/conversations/pageImportCandidates.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type {
  ConversationImportSource,
  ImportCandidateQuery,
  ImportOmission,
} from '../../shared/records/conversationImports.ts'
import { groupContainers } from '../groupContainers.ts'
import { placeOfFile } from '../placeOfFile.ts'
import { requireConversation } from '../requireConversation.ts'
import { SourceCatalog } from '../SourceCatalog.ts'
import { type CodexSession, findCodexSessions, isRealFolder } from './findCodexSessions.ts'
import { readRollout } from './readRollout.ts'

/**
 * All instances share this value, so its map must not be written to.
 */
const nothingFound = { sessions: new Map<string, CodexSession>(), skippedCount: 0 }

/** The sessions that the Codex desktop application and command-line agent keep on this computer. */
export class CodexSessionSource implements ImportSourceAdapter {
  #root: string | null
  /**
   * Fields are set up before the constructor's body runs, so the root is not known yet at this
   * point. The loader reads it only when it is called.
   */
  #catalog = new SourceCatalog(nothingFound, async () => {
    const { status } = await this.inspect()
    // The status can be "available" only with a root, which is why the assertion holds.
    return status === 'available' ? findCodexSessions(await realpath(this.#root!)) : null
  })

  constructor(root: string | null) {
    this.#root = root
  }

  async inspect(): Promise<ConversationImportSource> {
    // Without a root these paths are built but not looked at. One of the two folders is enough for
    // the source to be available.
    const folders = ['sessions', 'archived_sessions'].map((name) => join(this.#root ?? '', name))
    const found = this.#root ? await Promise.all(folders.map(isRealFolder)) : []
    return {
      sourceId: 'codex',
      displayName: importSourceNames.codex,
      ...(found.includes(true)
        ? {
            status: 'available',
            message: 'Local Codex desktop and CLI conversations, grouped by project.',
          }
        : {
            status: 'unavailable',
            message:
              'No local Codex sessions found on this computer. For ChatGPT web conversations, choose ChatGPT export.',
          }),
    }
  }

  async refresh() {
    await this.#catalog.refresh()
  }

  async listContainers() {
    const { sessions, skippedCount } = await this.#catalog.read()
    const candidates = candidatesOf(sessions)
    const items = groupContainers(candidates, 'Codex', () =>
      skippedCount > 0
        ? [`${skippedCount} unreadable or unsupported session files were skipped.`]
        : [],
    )
    // Grouping can return fewer containers than there are projects. If 120 projects gave 100
    // items, the first item would say that 100 are shown, in place of its warning about skipped
    // files; the others keep theirs.
    const projectCount = new Set(candidates.map(({ containerId }) => containerId)).size
    if (projectCount > items.length) {
      items[0]!.parsingWarning = `Showing the ${items.length} most recently active projects.`
    }
    return {
      items,
      discoveredConversationCount: candidates.length,
      refreshedAt: this.#catalog.refreshedAt,
    }
  }

  async list(query: ImportCandidateQuery) {
    if (query.sourceId !== 'codex') {
      throw new ProductError('validation-failed', 'Wrong conversation source.')
    }
    return pageImportCandidates(candidatesOf((await this.#catalog.read()).sessions), query)
  }

  async extract(externalConversationId: string): Promise<ExtractedConversation> {
    const { sessions } = await this.#catalog.read()
    const session = sessions.get(externalConversationId)
    // The id may come from an older list, and its session may have gone from the catalog since.
    if (!session) {
      throw new ProductError(
        'not-found',
        'This Codex session is no longer available. Refresh the conversation list.',
      )
    }
    // The file may have been moved or replaced since the search, so its place is checked again
    // just before reading. Any answer but "inside" is refused.
    if ((await placeOfFile(this.#root!, session.path)) !== 'inside') {
      throw new ProductError(
        'invalid-path',
        'The conversation file is outside the selected Codex storage.',
      )
    }
    const { messages, hasAttachments, isLimited, ...counts } = await readRollout(session).catch(
      (cause) => {
        // A ProductError already says what is wrong, such as a limit that was exceeded, and passes
        // unchanged. Other failures, such as a file that has vanished, become "not-found" and keep
        // their cause.
        if (cause instanceof ProductError) throw cause
        throw new ProductError(
          'not-found',
          'Could not read this Codex session. Refresh the list and try again.',
          {},
          { cause },
        )
      },
    )
    const { hasLinkedHistory, candidate } = session
    const omissions: ImportOmission[] = []
    if (hasLinkedHistory) omissions.push('linked-history')
    if (counts.malformedRecordCount > 0) omissions.push('malformed-records')
    if (hasAttachments) omissions.push('attachments')
    // Linked history already tells that something is missing, so the limit is not reported on top
    // of it. A session with both gets "linked-history" alone.
    if (isLimited && !hasLinkedHistory) omissions.push('source-limit')
    // The source is inspected anew, so the result carries its present status. A single omission is
    // enough to make the extraction partial.
    return {
      source: await this.inspect(),
      candidate,
      ...counts,
      ...requireConversation(messages, 'session'),
      omissions,
      extractionStatus: omissions.length > 0 ? 'partial' : 'complete',
      attachmentReferencesLimited: hasAttachments,
    }
  }
}

function candidatesOf(sessions: Map<string, CodexSession>) {
  // A Map keeps the order of insertion, so the candidates come in the order in which the search
  // stored them.
  return [...sessions.values()].map(({ candidate }) => candidate)
}
