import type { DesktopServices } from '../../platform/Desktop.ts'
import { ProcessClient } from '../../processes/ProcessClient.ts'
import { conversationImportProtocol } from '../../shared/conversations/importProtocol.ts'
import { importSourceNames } from '../../shared/conversations/importSourceNames.ts'
import type { ImportCandidateQuery } from '../../shared/records/conversationImports.ts'
import type { ImportSource } from './ImportSource.ts'

export interface ImportSourceLocation {
  sourceId: keyof typeof importSourceNames
  /** Null where the program can't be, and while no file is chosen. */
  root: string | null
  metadataPath?: string | null
}

/** A source that is read in a process of its own. */
export class ConversationImportWorkerClient implements ImportSource {
  readonly sourceId: string
  readonly displayName: string
  #client: ProcessClient<typeof conversationImportProtocol>
  #root: string | null

  constructor(services: DesktopServices, location: ImportSourceLocation) {
    const { sourceId, root, metadataPath = null } = location
    this.sourceId = sourceId
    this.displayName = importSourceNames[sourceId]
    this.#root = root
    this.#client = new ProcessClient(services, {
      program: 'conversation-import-worker.js',
      title: 'Tavrin Conversation Import',
      origin: 'import',
      label: 'Conversation import worker',
      messages: {
        'given-up': 'Conversation import is unavailable after repeated worker crashes',
      },
      protocol: conversationImportProtocol,
      timeLimitMs: 120_000,
      // What a source has read costs much memory, and the user may not come back for days.
      idleMs: () => 5 * 60_000,
      initialize: (ask) => ask('initialize', { sourceId, root: this.#root, metadataPath }),
    })
  }

  inspect() {
    return this.#client.request('inspect', {})
  }

  listContainers() {
    return this.#client.request('listContainers', {})
  }

  async refresh() {
    await this.#client.request('refresh', {})
  }

  async selectFile(path: string) {
    await this.#client.request('selectFile', { path })
    // The next process begins with it.
    this.#root = path
  }

  list(query: ImportCandidateQuery) {
    return this.#client.request('list', query)
  }

  preview(externalConversationId: string) {
    return this.#client.request('preview', { externalConversationId })
  }

  extract(externalConversationId: string) {
    return this.#client.request('extract', { externalConversationId })
  }

  dispose() {
    return this.#client.dispose()
  }
}
