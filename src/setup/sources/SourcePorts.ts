import type { ConversationImportCoordinator } from '../../conversations/import/ConversationImportCoordinator.ts'
import type { ImportCatalog } from '../../conversations/import/ImportCatalog.ts'
import type { ConversationStore } from '../../conversations/store/ConversationStore.ts'
import type { TaskEmailEvidence } from '../../mail/triage/evidence/TaskEmailEvidence.ts'
import type { LibraryItemDetail } from '../../shared/records/library.ts'
import type { ImportInspection, LibraryImportResult } from '../../shared/records/libraryImports.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'

/** Brings documents into the Library and the memory. */
export interface LibraryImports {
  inspect(
    path: string,
    inspectionId: string,
    options?: { memory?: boolean },
  ): Promise<ImportInspection>
  /** Goes on with an import that has not ended. */
  start(inspectionId: string): Promise<LibraryImportResult>
  cancel(batchId: string): unknown
  inspectionForBatch(batchId: string): string | null | Promise<string | null>
  evidenceReferencePage(
    inspectionId: string,
    limit: number,
    offset: number,
  ): ImportedPage | Promise<ImportedPage>
}

interface ImportedPage {
  items: { kind: 'memory' | 'document'; id: string }[]
  nextOffset: number | null
}

export interface SourceNeeds {
  workspaceId: string
  workspace: string
  /** Missing until the Library has an import. */
  library(): LibraryImports | undefined
  conversations: {
    catalog: Pick<ImportCatalog, 'list' | 'listContainers'>
    coordinator: Pick<ConversationImportCoordinator, 'applyBatch' | 'selectedFile' | 'selectFile'>
    store: Pick<ConversationStore, 'load'>
  }
  memory: Pick<MemoryRepository, 'read'>
  catalog():
    | {
        read(
          itemId: string,
          offset: number,
          limit: number,
        ): LibraryItemDetail | Promise<LibraryItemDetail>
      }
    | undefined
  mail():
    | Pick<TaskEmailEvidence, 'read' | 'retain' | 'taskEvidence' | 'taskEvidenceRevision'>
    | undefined
  /** The chosen sources, or how far they have come. */
  changed(): void
  /** There is more to find priorities and tasks in. */
  settled(): Promise<unknown>
}
