/*
 * Answers what the import sources hold and how their conversations stand to those of the
 * workspace. The workspace's side comes from findImported, which reads the stored metadata on
 * every call and indexes it by the id at the source, so no result is kept between calls. Lists
 * judge the state from metadata alone, while the preview of an imported conversation extracts it
 * and has the importer compare the two. Nothing here writes to the store itself.
 */
import { buildImportPreview } from '../../shared/conversations/buildImportPreview.ts'
import type {
  SourceCandidate,
  SourceContainer,
  SourceContainerList,
} from '../../shared/conversations/importProtocol.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type {
  ConversationImportSource,
  ImportCandidate,
  ImportCandidatePage,
  ImportCandidateQuery,
  ImportContainerList,
  ImportLocator,
  ImportPreview,
  ImportPreviewResult,
  ImportState,
} from '../../shared/records/conversationImports.ts'
import type { ConversationRecord } from '../../shared/records/conversations.ts'
import type { ConversationStore } from '../store/ConversationStore.ts'
import { conversationTransferIdentity } from '../transfer/transferRecords.ts'
import type { ConversationImporter } from './ConversationImporter.ts'
import type { ImportSource } from './ImportSource.ts'

interface Needs {
  sources: ImportSource[]
  store: ConversationStore
  importer: ConversationImporter
}

type ImportedConversations = Map<string, ConversationRecord>

/**
 * The Record type makes the compiler demand an entry for each verdict that the importer's compare
 * can give.
 */
const updateStates: Record<ImportPreview['updateCompatibility'], ImportState> = {
  new: 'not-imported',
  current: 'current',
  'append-only': 'source-newer',
  incompatible: 'source-incompatible',
}

/** What the sources offer, and what of it the workspace has already. */
export class ImportCatalog {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  find(sourceId: string) {
    const source = this.#needs.sources.find((source) => source.sourceId === sourceId)
    if (source) return source
    throw new ProductError('not-found', 'Conversation import source not found')
  }

  listSources() {
    // A rejected inspection becomes an entry marked unavailable, so Promise.all still answers with
    // the other sources, in their order.
    return Promise.all(this.#needs.sources.map(inspect))
  }

  async listContainers(workspaceId: string, sourceId: string): Promise<ImportContainerList> {
    const source = this.find(sourceId)
    // Only the description has a fallback. When the containers or the stored metadata can't be
    // read, the whole call rejects.
    const [description, list, imported] = await Promise.all([
      inspect(source),
      source.listContainers(),
      this.findImported(workspaceId, sourceId),
    ])
    // The counted items come after the spread, so that they replace the source's own.
    return { source: description, ...list, items: countImported(list, imported) }
  }

  async list(workspaceId: string, query: ImportCandidateQuery): Promise<ImportCandidatePage> {
    const source = this.find(query.sourceId)
    const [containers, page, imported] = await Promise.all([
      this.listContainers(workspaceId, query.sourceId),
      source.list(query),
      this.findImported(workspaceId, query.sourceId),
    ])
    // A container that the source doesn't list is refused, even when the source has answered with
    // a page for it.
    const container = containers.items.find((item) => item.containerId === query.containerId)
    if (!container) throw new ProductError('not-found', 'Conversation project not found')
    return {
      source: containers.source,
      container,
      ...page,
      items: page.items.map((item) =>
        withImportState(item, imported.get(item.externalConversationId)),
      ),
    }
  }

  async preview(
    workspaceId: string,
    sourceId: string,
    externalConversationId: string,
  ): Promise<ImportPreview> {
    const source = this.find(sourceId)
    const imported = await this.findImported(workspaceId, sourceId)
    const metadata = imported.get(externalConversationId)
    // Without a live counterpart there is nothing to compare, so the source's own preview is the
    // answer.
    if (!metadata || metadata.trashedAt) return source.preview(externalConversationId)
    const extraction = await source.extract(externalConversationId)
    const updateCompatibility = await this.#needs.importer.compare(metadata, extraction)
    const preview = buildImportPreview(extraction)
    // A partial extraction hides the verdict in importState but not in updateCompatibility: one
    // that could be appended to shows 'partial' and 'append-only' side by side.
    return {
      ...preview,
      updateCompatibility,
      candidate: {
        ...preview.candidate,
        importedConversationId: metadata.conversationId,
        importState:
          preview.extractionStatus === 'partial' ? 'partial' : updateStates[updateCompatibility],
      },
    }
  }

  async resolveLocator(workspaceId: string, locator: ImportLocator): Promise<ImportPreviewResult> {
    // The first source that has the method gets the locator, so the order of the sources decides
    // between several. It is called on the source below, not as the function taken out here, which
    // keeps its this.
    const source = this.#needs.sources.find(({ resolveLocator }) => resolveLocator)
    if (!source?.resolveLocator) {
      throw new ProductError(
        'unsupported',
        'No installed conversation importer supports this shared link',
      )
    }
    const externalConversationId = await source.resolveLocator(locator)
    const [containers, preview] = await Promise.all([
      this.listContainers(workspaceId, source.sourceId),
      this.preview(workspaceId, source.sourceId, externalConversationId),
    ])
    const { containerId } = preview.candidate
    const container = containers.items.find((item) => item.containerId === containerId)!
    return { source: containers.source, container, preview }
  }

  /** The conversations that came from a source, by their ids there. */
  async findImported(workspaceId: string, sourceId: string): Promise<ImportedConversations> {
    const imported: ImportedConversations = new Map()
    for (const metadata of await this.#needs.store.listMetadata(workspaceId)) {
      // Of two conversations with one id, a live one wins in either order: trashed then live is
      // overwritten, live then trashed is skipped. Among several trashed ones the first listed
      // stays, among several live ones the last.
      const id = externalIdOf(metadata, sourceId)
      // One in the trash can have been imported again since.
      if (id && (!imported.has(id) || !metadata.trashedAt)) imported.set(id, metadata)
    }
    return imported
  }
}

/** Any conversation of the workspace can come back in a bundle. */
function externalIdOf(metadata: ConversationRecord, sourceId: string) {
  if (sourceId === 'tav-export') return conversationTransferIdentity(metadata)
  const { importOrigin } = metadata
  return importOrigin?.sourceId === sourceId ? importOrigin.externalConversationId : undefined
}

/** One source that can't answer must not hide the others. */
function inspect(source: ImportSource): Promise<ConversationImportSource> {
  const { sourceId, displayName } = source
  // An empty message is falsy, so the || gives the fallback text where ?? would leave it blank.
  return source.inspect().catch(({ message }: Error) => ({
    sourceId,
    displayName,
    status: 'unavailable' as const,
    message: message.slice(0, 500) || 'This source could not be read.',
  }))
}

function countImported({ items }: SourceContainerList, imported: ImportedConversations) {
  const counts = new Map<string, number>()
  for (const { importOrigin, trashedAt } of imported.values()) {
    // With 'tav-export' the map can also hold conversations without an origin, as they are found
    // by their transfer identity. Three from one container with one of them in the trash count as
    // 2.
    if (!importOrigin || trashedAt) continue
    counts.set(importOrigin.containerId, (counts.get(importOrigin.containerId) ?? 0) + 1)
  }
  return items.map((item: SourceContainer) => ({
    ...item,
    alreadyImportedCount: counts.get(item.containerId) ?? 0,
  }))
}

/** What was thrown away counts as not imported: the import brings it back. */
function withImportState(
  candidate: SourceCandidate,
  metadata: ConversationRecord | undefined,
): ImportCandidate {
  if (!metadata || metadata.trashedAt) {
    return { ...candidate, importedConversationId: null, importState: 'not-imported' }
  }
  return {
    ...candidate,
    importedConversationId: metadata.conversationId,
    importState: importStateOf(candidate, metadata),
  }
}

function importStateOf(
  candidate: SourceCandidate,
  { importOrigin }: ConversationRecord,
): ImportState {
  if (candidate.sourceId === 'tav-export' || !importOrigin) return 'present'
  // The order decides what is shown: incompatible hides partial, and partial hides that the source
  // is newer.
  if (importOrigin.incompatibleAt) return 'source-incompatible'
  if (importOrigin.reconstructionStatus === 'partial') return 'partial'
  // Compared as text, which puts ISO times in order as long as both are written alike:
  // '2030-05-01T09' is greater than '2030-05-01T08'. This goes by activity time only; the preview
  // compares the content.
  return candidate.lastActivityAt > importOrigin.sourceUpdatedAt ? 'source-newer' : 'current'
}
