/*
 * Wraps the feedback, announcements and diagnostics channels as functions. For the log,
 * prepareDiagnosticsExport comes first; the pages and the saving then name an export by its id,
 * while cancelling takes none. Each call goes straight to the bridge, and its promise is handed
 * back unchanged.
 */
import { ask, type Field, invoke, send } from './requests.ts'

/** What the user and the maker tell each other, and the log that a report may take along. */
export const supportRequests = {
  feedback: ask('feedback.get'),
  saveFeedbackDraft: send('feedback.draft'),
  submitFeedback: ask('feedback.submit'),
  reviseFeedback: (id: string) => invoke('feedback.revise', { id }),
  chooseFeedbackFiles: ask('feedback.attachments.choose'),
  // The type follows the contract of the channel, so a change to the shape of attachments shows up
  // at the callers when they are compiled.
  addFeedbackFiles: (attachments: Field<'feedback.attachments.add', 'attachments'>) =>
    invoke('feedback.attachments.add', { attachments }),
  removeFeedbackFile: (id: string) => invoke('feedback.attachments.remove', { id }),
  /** Those of a prepared export, or none. */
  attachFeedbackLogs: (previewId: string | null) => invoke('feedback.attach', { previewId }),

  announcements: ask('announcements.get'),
  refreshAnnouncements: ask('announcements.refresh'),
  acknowledgeAnnouncement: (id: string, action: Field<'announcements.acknowledge', 'action'>) =>
    invoke('announcements.acknowledge', { id, action }),
  // Only the id of the announcement crosses the bridge, not the address of its link.
  openAnnouncementLink: (id: string) => invoke('announcements.action', { id }),

  diagnosticsStatus: ask('diagnostics.status'),
  // The hours are limited by the contract's type, not by a check at run time.
  prepareDiagnosticsExport: (hours: Field<'diagnostics.prepare', 'hours'>) =>
    invoke('diagnostics.prepare', { hours }),
  diagnosticsExportPage: (id: string, offset: number) => invoke('diagnostics.page', { id, offset }),
  saveDiagnosticsExport: (id: string) => invoke('diagnostics.save', { id }),
  cancelDiagnosticsExport: ask('diagnostics.cancel'),
  openLogFolder: ask('diagnostics.openFolder'),
  setDetailedLogging: (enabled: boolean) => invoke('diagnostics.debug', { enabled }),
  clearLogs: ask('diagnostics.clear'),
}
