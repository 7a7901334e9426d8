import type { ConversationImportCoordinator } from '../../conversations/import/ConversationImportCoordinator.ts'
import type { ImportCatalog } from '../../conversations/import/ImportCatalog.ts'
import type { ConversationStore } from '../../conversations/store/ConversationStore.ts'
import type { LibraryImportService } from '../../library/import/LibraryImportService.ts'
import type { TaskEmailEvidence } from '../../mail/triage/evidence/TaskEmailEvidence.ts'
import type { TranscriptCatalog } from '../../tasks/capture/evidence/localSources.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'

type LibraryImports = Pick<
  LibraryImportService,
  'cancel' | 'evidenceReferencePage' | 'inspect' | 'inspectionForBatch' | 'start'
>

export interface SourceNeeds {
  workspaceId: string
  workspace: string
  /** Missing when the Library could not be opened. */
  library(): LibraryImports | undefined
  conversations: {
    catalog: Pick<ImportCatalog, 'list' | 'listContainers'>
    coordinator: Pick<ConversationImportCoordinator, 'applyBatch' | 'selectedFile' | 'selectFile'>
    store: Pick<ConversationStore, 'load'>
  }
  memory: Pick<MemoryRepository, 'read'>
  documents(): Pick<TranscriptCatalog, 'read' | 'recordedAt'> | undefined
  mail():
    | Pick<TaskEmailEvidence, 'read' | 'retain' | 'taskEvidence' | 'taskEvidenceRevision'>
    | undefined
  /** Whether the Library still reads documents. */
  isReading(): boolean
  /** The chosen sources, or how far they have come. */
  changed(): void
  /** There is more to find priorities and tasks in. */
  settled(): Promise<unknown>
}
