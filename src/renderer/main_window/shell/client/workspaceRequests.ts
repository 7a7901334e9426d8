/*
 * Wraps the channels for the workspace, memory, memory health, library and backups as functions.
 * The longer tasks are tied together by ids that the caller passes from call to call: an
 * inspectionId before an import starts, a batchId for the import itself, an operationId for a
 * backup. As these are all plain strings, the compiler can't tell one from another, and the
 * parameter names are the guide. Each call makes its own request.
 */
import { ask, type Field, invoke, send } from './requests.ts'

/** The workspace, its memory and its library, and the copies made of them. */
export const workspaceRequests = {
  currentWorkspace: ask('workspace.current'),
  workspaceProblems: ask('workspace.problems'),
  // The answer may come without a path; openChosenWorkspace, which asks with the mode 'open', then
  // ends quietly.
  chooseWorkspace: (mode: Field<'workspace.choose', 'mode'>) =>
    invoke('workspace.choose', { mode }),
  inspectWorkspace: (path: string) => invoke('workspace.inspect', { path }),
  checkWorkspaceLocation: (path: string) => invoke('workspace.checkLocation', { path }),
  // Needs the id as well as the folder. openWorkspaceIn gets both from a check of the location,
  // and only goes on when the state there is 'existing'.
  openWorkspace: (path: string, workspaceId: string) =>
    invoke('workspace.open', { path, workspaceId }),
  createWorkspace: (path: string, personalization: Field<'workspace.create', 'personalization'>) =>
    invoke('workspace.create', { path, personalization }),
  updateMemoryOrganization: (collections: Field<'workspace.organization.update', 'collections'>) =>
    invoke('workspace.organization.update', { collections }),
  updateWorkspaceIdentity: (tavrinName: string) =>
    invoke('workspace.identity.update', { tavrinName }),
  communicationSettings: ask('workspace.communication.get'),
  updateCommunicationSettings: send('workspace.communication.update'),
  previewCommunication: send('workspace.communication.preview'),
  cancelCommunicationPreview: (id: string) =>
    invoke('workspace.communication.preview.cancel', { id }),
  workspaceTimezone: ask('workspace.timezone.get'),
  updateWorkspaceTimezone: (preference: string) =>
    invoke('workspace.timezone.update', { preference }),

  // Without a kind the field is sent as undefined, so the list is not narrowed here.
  listMemory: (kind?: Field<'memory.list', 'kind'>) => invoke('memory.list', { kind }),
  memoryCounts: ask('memory.counts'),
  readMemory: (documentId: string) => invoke('memory.read', { documentId }),
  searchMemory: send('memory.search'),
  createMemory: send('memory.create'),
  patchMemory: send('memory.patch'),
  verifyMemory: send('memory.verify'),
  // The revision is required, so a caller must have read the document before it can throw it away.
  trashMemory: (documentId: string, expectedRevision: string) =>
    invoke('memory.trash', { documentId, expectedRevision }),
  restoreMemory: (undoToken: string) => invoke('memory.restore', { undoToken }),
  // Takes a token of the same type as restoreMemory but uses another channel. Keep track of which
  // call a token belongs to, since a mix-up compiles.
  undo: (undoToken: string) => invoke('memory.undo', { undoToken }),
  validateMemory: ask('memory.validate'),

  currentMemoryHealth: ask('health.current'),
  runMemoryHealth: ask('health.run'),
  cleanupMemoryHealth: ask('health.cleanup'),
  cancelMemoryHealth: (runId: string) => invoke('health.cancel', { runId }),
  queryMemoryHealth: send('health.query'),
  memoryHealthFinding: (fingerprint: string) => invoke('health.finding', { fingerprint }),
  // The fingerprint names the finding and the path one subject of it; both are strings, so their
  // order matters.
  memoryHealthSubject: (fingerprint: string, path: string) =>
    invoke('health.subject', { fingerprint, path }),
  repairMemoryHealth: (fingerprint: string) => invoke('health.repair', { fingerprint }),
  resolveMemoryHealth: send('health.resolve'),
  recentMemoryHealthRepairs: ask('health.repairs'),
  // Takes the id of a receipt, not the fingerprint that repairMemoryHealth was called with.
  undoMemoryHealthRepair: (receiptId: string) => invoke('health.undoRepair', { receiptId }),
  /** One finding, or all of them. */
  investigateMemoryHealth: (fingerprint?: string) => invoke('health.adjudicate', { fingerprint }),
  memoryHealthExceptions: ask('health.exceptions'),
  createMemoryHealthException: send('health.exception.create'),
  removeMemoryHealthException: (exceptionId: string) =>
    invoke('health.exception.remove', { exceptionId }),
  exportMemoryHealth: (format: Field<'health.export', 'format'>) =>
    invoke('health.export', { format }),
  // The format is typed by the preview's own channel, so the formats that can be previewed may
  // differ from those of exportMemoryHealth.
  previewMemoryHealthExport: (format: Field<'health.exportPreview', 'format'>) =>
    invoke('health.exportPreview', { format }),
  assertionFindings: ask('health.assertions'),
  memoryHealthActivity: (limit = 200) => invoke('health.activity', { limit }),

  chooseLibrarySource: ask('library.chooseSource'),
  queryLibrary: send('library.query'),
  // With the item alone, this asks for offset 0 and limit 50. A caller that wants more has to move
  // the offset itself, as no position is kept here.
  readLibrary: (itemId: string, offset = 0, limit = 50) =>
    invoke('library.read', { itemId, offset, limit }),
  // The revision is optional here; when it is left out, the request names no particular state of
  // the item.
  previewLibraryItem: (itemId: string, expectedRevision?: string) =>
    invoke('library.preview', { itemId, expectedRevision }),
  libraryThumbnail: (itemId: string) => invoke('library.thumbnail', { itemId }),
  openLibraryItem: (itemId: string) => invoke('library.open', { itemId }),
  revealLibraryItem: (itemId: string) => invoke('library.reveal', { itemId }),
  moveLibraryItem: (itemId: string, destination: string) =>
    invoke('library.move', { itemId, destination }),
  trashLibraryItem: (itemId: string) => invoke('library.trash', { itemId }),
  retryLibraryItem: (itemId: string) => invoke('library.retry', { itemId }),
  // The caller makes up the inspectionId and passes it in, so it knows the id before the answer
  // arrives. The same id then goes to startLibraryImport and overrideLibraryImportException.
  inspectLibraryImport: (path: string, inspectionId: string) =>
    invoke('library.import.inspect', { path, inspectionId }),
  startLibraryImport: (inspectionId: string) => invoke('library.import.start', { inspectionId }),
  overrideLibraryImportException: (inspectionId: string, exceptionId: string) =>
    invoke('library.import.override', { inspectionId, exceptionId }),
  latestLibraryImport: ask('library.import.latest'),
  // From here on the import goes by its batchId; the inspectionId would compile but name something
  // else.
  cancelLibraryImport: (batchId: string) => invoke('library.import.cancel', { batchId }),
  resumeLibraryImport: (batchId: string) => invoke('library.import.resume', { batchId }),
  libraryImportExceptions: (batchId: string, offset = 0, limit = 50) =>
    invoke('library.import.exceptions', { batchId, offset, limit }),
  undoLibraryImport: (batchId: string) => invoke('library.import.undo', { batchId }),

  chooseBackupDestination: (kind: Field<'backup.chooseDestination', 'kind'>) =>
    invoke('backup.chooseDestination', { kind }),
  // The caller chooses the operationId. That lets it call cancelBackup with the same id while the
  // promise of this call is still pending.
  createFullBackup: (operationId: string, destination: string) =>
    invoke('backup.create', { operationId, destination }),
  createMemoryExport: (operationId: string, destination: string) =>
    invoke('backup.memoryExport', { operationId, destination }),
  // The source comes before the destination. Both are plain strings, so swapping them compiles and
  // would turn the restore round.
  restoreFullBackup: (operationId: string, source: string, destination: string) =>
    invoke('backup.restore', { operationId, source, destination }),
  cancelBackup: (operationId: string) => invoke('backup.cancel', { operationId }),
}
