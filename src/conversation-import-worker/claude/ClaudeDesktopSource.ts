/*
 * Offers the sessions of the Claude desktop application as conversations to import. A catalog maps
 * each session id to what was found about it, including a finished candidate, so listing needs no
 * further reading of files. Extracting looks up the id, checks where the session's log lies now,
 * and only then reads it with the rules of desktopFormat. The catalog searches the folder only
 * after inspect has found it available.
 */
import type { ImportSourceAdapter } from '../../shared/conversations/ImportSourceAdapter.ts'
import type { ExtractedConversation } from '../../shared/conversations/importProtocol.ts'
import { importSourceNames } from '../../shared/conversations/importSourceNames.ts'
import {
  pageImportCandidates,
  sessionPaging,
} from '../../shared/conversations/pageImportCandidates.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ImportCandidateQuery } from '../../shared/records/conversationImports.ts'
import { groupContainers } from '../groupContainers.ts'
import { placeOfFile } from '../placeOfFile.ts'
import { SourceCatalog } from '../SourceCatalog.ts'
import { desktopFormat } from './desktopFormat.ts'
import { type DesktopSession, findDesktopSessions } from './findDesktopSessions.ts'
import { inspectFolder } from './inspectFolder.ts'
import { readSession } from './readSession.ts'

/** The agent sessions that the Claude desktop application keeps on this computer. */
export class ClaudeDesktopSource implements ImportSourceAdapter {
  #root: string | null
  /**
   * Keyed by conversation id, which lets extract find a session without knowing its project. The
   * assertion on the root holds because a null root is reported as unsupported and the search is
   * skipped.
   */
  #catalog = new SourceCatalog(new Map<string, DesktopSession>(), async () => {
    const { status } = await this.inspect()
    return status === 'available' ? findDesktopSessions(this.#root!) : null
  })

  constructor(root: string | null) {
    this.#root = root
  }

  inspect() {
    return inspectFolder(
      this.#root,
      { sourceId: 'claude-desktop', displayName: importSourceNames['claude-desktop'] },
      {
        available:
          'Local Claude Desktop Cowork conversations are available for read-only inspection.',
        unavailable: 'No local Claude Desktop Cowork sessions were found on this device.',
        unsupported: 'Claude Desktop conversation import is not supported on this platform yet.',
      },
    )
  }

  async refresh() {
    await this.#catalog.refresh()
  }

  async listContainers() {
    const sessions = await this.#catalog.read()
    // Sessions that are not the user's conversations are removed before grouping, so they affect
    // neither the counts nor the warnings.
    const candidates = conversationsOf(sessions)
    // The function collects the warnings of one project: those of its sessions, and one for each
    // session whose label differs from the first. With the labels garden, garden and house, one
    // such warning is added.
    const items = groupContainers(candidates, 'Project', (project) =>
      project.flatMap(({ externalConversationId, sourceWorkspaceLabel }) => [
        ...sessions.get(externalConversationId)!.warnings,
        ...(sourceWorkspaceLabel === project[0]!.sourceWorkspaceLabel
          ? []
          : ['Claude reported more than one project name for this metadata location.']),
      ]),
    )
    return {
      items,
      discoveredConversationCount: candidates.length,
      refreshedAt: this.#catalog.refreshedAt,
    }
  }

  /**
   * A containerId is not required here, so a query without one is answered from the sessions of
   * all projects.
   */
  async list(query: ImportCandidateQuery) {
    if (query.sourceId !== 'claude-desktop') {
      throw new ProductError('not-found', 'Conversation source not found')
    }
    return pageImportCandidates(conversationsOf(await this.#catalog.read()), query, sessionPaging)
  }

  async extract(externalConversationId: string): Promise<ExtractedConversation> {
    const session = (await this.#catalog.read()).get(externalConversationId)
    if (!session) {
      throw new ProductError(
        'not-found',
        'The selected Claude Desktop conversation is no longer available.',
      )
    }
    // The catalog knows the session from its metadata, and the log is a separate file that may be
    // missing or lie elsewhere. Its place is therefore checked before it is opened.
    const place = await placeOfFile(this.#root!, session.auditPath)
    if (place === 'gone') {
      throw new ProductError(
        'not-found',
        'The selected Claude Desktop conversation audit is no longer available.',
      )
    }
    if (place === 'outside') {
      throw new ProductError(
        'validation-failed',
        'The selected Claude Desktop conversation is outside the supported source folder.',
      )
    }
    // The spread of the reading below adds the messages and the other results to the source and
    // candidate.
    const reading = await readSession(session.auditPath, desktopFormat, {
      conversationId: externalConversationId,
      startedAt: session.candidate.createdAt,
    })
    return { source: await this.inspect(), candidate: session.candidate, ...reading }
  }
}

/**
 * Used by both listings, so that they agree on which sessions count.
 */
function conversationsOf(sessions: Map<string, DesktopSession>) {
  return [...sessions.values()]
    .filter(({ isConversation }) => isConversation)
    .map(({ candidate }) => candidate)
}
