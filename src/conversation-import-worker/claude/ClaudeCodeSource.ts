/*
 * Offers the sessions in a Claude Code folder as conversations to import, grouped by project. A
 * catalog holds the projects found, and listing projects, listing sessions and extracting one all
 * start from it. Listing projects needs no session content; listing sessions reads the metadata of
 * each session in the chosen project, and extracting reads one session in full. Metadata is shared
 * between the last two through a cache, so a session that was listed and has not changed since is
 * not inspected again.
 */
import type { ImportSourceAdapter } from '../../shared/conversations/ImportSourceAdapter.ts'
import type {
  ExtractedConversation,
  SourceCandidate,
  SourceContainer,
} from '../../shared/conversations/importProtocol.ts'
import { importSourceNames } from '../../shared/conversations/importSourceNames.ts'
import {
  pageImportCandidates,
  sessionPaging,
} from '../../shared/conversations/pageImportCandidates.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { inParallel } from '../../shared/inParallel.ts'
import type { ImportCandidateQuery } from '../../shared/records/conversationImports.ts'
import { latestContainers, maximumContainers } from '../groupContainers.ts'
import { placeOfFile } from '../placeOfFile.ts'
import { SourceCatalog } from '../SourceCatalog.ts'
import { codeFormat } from './codeFormat.ts'
import { type CodeProject, type CodeSession, findCodeProjects } from './findCodeProjects.ts'
import { inspectFolder } from './inspectFolder.ts'
import { type CodeSessionMetadata, readCodeSessionMetadata } from './readCodeSessionMetadata.ts'
import { readSession } from './readSession.ts'

const sourceId = 'claude-code'
/**
 * Upper bound handed to inParallel for the sessions whose metadata is read at one time.
 */
const maximumOpenSessions = 24

/** The project sessions that Claude Code keeps on this computer. */
export class ClaudeCodeSource implements ImportSourceAdapter {
  #root: string | null
  #metadataPath: string | null
  /**
   * The folder is inspected before each search, and the search runs only when it is available. A
   * null root is therefore never passed on, which is what the assertion on the root relies on.
   */
  #catalog = new SourceCatalog<CodeProject[]>([], async () => {
    const { status } = await this.inspect()
    return status === 'available' ? findCodeProjects(this.#root!, this.#metadataPath) : null
  })
  /** By the state of the file, so that only what has changed since is read again. */
  #metadata = new Map<string, CodeSessionMetadata>()

  constructor(root: string | null, metadataPath: string | null) {
    this.#root = root
    this.#metadataPath = metadataPath
  }

  inspect() {
    return inspectFolder(
      this.#root,
      { sourceId, displayName: importSourceNames['claude-code'] },
      {
        available: 'Local Claude Code project sessions are available for read-only inspection.',
        unavailable: 'No local Claude Code project sessions were found on this device.',
        unsupported: 'Claude Code conversation import is not supported on this platform yet.',
      },
    )
  }

  async refresh() {
    await this.#catalog.refresh()
  }

  /**
   * Projects are counted by their session files, so eligibleConversationCount can be higher than
   * the number of items that list returns for the same project.
   */
  async listContainers() {
    const projects = await this.#catalog.read()
    // The same warning goes on each project shown, as it concerns the list and not one project.
    // With exactly maximumContainers projects there is none.
    const warning =
      projects.length > maximumContainers
        ? `Showing the ${maximumContainers} most recently active Claude Code projects.`
        : null
    const containers = projects.map(
      ({ containerId, name, recentActivityAt, sessions }): SourceContainer => ({
        sourceId,
        containerId,
        providerLabel: 'Project',
        name,
        recentActivityAt,
        eligibleConversationCount: sessions.length,
        parsingWarning: warning,
      }),
    )
    // The total is taken from all projects in the catalog, before latestContainers makes its
    // selection.
    return {
      items: latestContainers(containers),
      discoveredConversationCount: projects.flatMap(({ sessions }) => sessions).length,
      refreshedAt: this.#catalog.refreshedAt,
    }
  }

  /**
   * A foreign source is refused before the catalog is read. A missing project is an invalid
   * request, while an unknown one is reported as not found, so callers can tell the two apart.
   */
  async list(query: ImportCandidateQuery) {
    if (query.sourceId !== sourceId) {
      throw new ProductError('not-found', 'Conversation source not found')
    }
    const projects = await this.#catalog.read()
    if (!query.containerId) {
      throw new ProductError(
        'validation-failed',
        'Select a Claude Code project before listing conversations',
      )
    }
    const project = projects.find(({ containerId }) => containerId === query.containerId)
    if (!project) throw new ProductError('not-found', 'Claude Code project not found')
    // Each session yields a list of one candidate or an empty list, and flat() then drops the
    // empty ones. A file that cannot be read and a session in which nobody spoke both disappear
    // this way.
    const candidates = await inParallel(
      project.sessions,
      async (session) => {
        // One that has just gone is no reason to show none.
        const metadata = await this.#readMetadata(session).catch(() => undefined)
        return metadata?.isConversation ? [toCandidate(project, session, metadata)] : []
      },
      maximumOpenSessions,
    )
    // Paging comes last because which sessions count, and their titles and times, are known only
    // once the metadata of the whole project has been read.
    return pageImportCandidates(candidates.flat(), query, sessionPaging)
  }

  async extract(externalConversationId: string): Promise<ExtractedConversation> {
    const projects = await this.#catalog.read()
    const isChosen = (session: CodeSession) =>
      session.externalConversationId === externalConversationId
    const project = projects.find(({ sessions }) => sessions.some(isChosen))
    const session = project?.sessions.find(isChosen)
    // The file is located anew, since the catalog may be older than the disk. An id that is in no
    // project counts as gone, so both situations end in the same error.
    const place = session ? await placeOfFile(this.#root!, session.path) : 'gone'
    if (place === 'outside') {
      throw new ProductError(
        'validation-failed',
        'The selected Claude Code conversation is outside the supported source folder.',
      )
    }
    if (!project || !session || place === 'gone') {
      throw new ProductError(
        'not-found',
        'The selected Claude Code conversation is no longer available.',
      )
    }
    // Unlike in list, a failure to read is not swallowed here: the caller asked for this one
    // session and has to learn of it.
    const metadata = await this.#readMetadata(session)
    // The creation time serves as startedAt, which codeFormat gives to records that have no
    // readable timestamp.
    const reading = await readSession(session.path, codeFormat, {
      conversationId: externalConversationId,
      startedAt: metadata.createdAt,
    })
    // A session can have records and still no message, for example when they are all additions of
    // the program.
    if (reading.messages.length === 0) {
      throw new ProductError(
        'validation-failed',
        'The selected Claude Code session does not contain a visible conversation.',
      )
    }
    return {
      source: await this.inspect(),
      candidate: toCandidate(project, session, metadata),
      ...reading,
    }
  }

  async #readMetadata(session: CodeSession) {
    const { path, size, modifiedAt } = session
    // Path, size and time of change together form the key. If a session grows from 100 to 140
    // bytes, its key changes and the file is read again.
    const state = `${path} ${size} ${modifiedAt}`
    const known = this.#metadata.get(state)
    if (known) return known
    const metadata = await readCodeSessionMetadata(session)
    // Stored only after a successful read, so a failed one is tried again at the next call.
    this.#metadata.set(state, metadata)
    return metadata
  }
}

/**
 * Shared by list and extract, so that a conversation is described in the same way before and after
 * it is chosen. The project's name becomes the workspace label, and archived is false for each
 * session of this source.
 */
function toCandidate(
  { containerId, name }: CodeProject,
  { externalConversationId }: CodeSession,
  { title, createdAt, lastActivityAt }: CodeSessionMetadata,
): SourceCandidate {
  return {
    sourceId,
    containerId,
    externalConversationId,
    title,
    sourceWorkspaceLabel: name,
    createdAt,
    lastActivityAt,
    archived: false,
  }
}
