/*
 * Turns calls into requests on the setup, workingPicture, policy and connectors channels. Channels
 * without arguments are bound by ask, those whose caller supplies the whole request by send, and
 * the others build their request from separate arguments. Nothing is shared or kept here: each
 * call makes its own request, and a rejection goes to the caller.
 */
import { ask, type Field, invoke, send } from './requests.ts'

/** The set-up of a workspace: its journey and sources, the priorities, connectors and policy. */
export const setupRequests = {
  setupState: ask('setup.get'),
  setupTasks: ask('setup.tasks'),
  beginSetup: ask('setup.begin'),
  resumeSetup: ask('setup.resume'),
  dismissSetup: ask('setup.dismiss'),
  dismissSetupReminder: ask('setup.reminder.dismiss'),
  pauseSetup: ask('setup.pause'),
  resumeSetupReview: ask('setup.review.resume'),
  setupUsage: ask('setup.usage'),
  continueSetupAccounts: ask('setup.accounts.continue'),
  // Both fields are named in the request: without arguments it carries background false and
  // selectedExternalAccountIds undefined. An empty list is passed on as an empty list, which is
  // not the same as leaving it out.
  startSetupLearning: (background = false, selectedExternalAccountIds?: string[]) =>
    invoke('setup.learning.start', { background, selectedExternalAccountIds }),
  updateSetupHistoryWindow: (days: Field<'setup.historyWindow.update', 'days'>) =>
    invoke('setup.historyWindow.update', { days }),
  retrySetupJob: (kind: Field<'setup.job.retry', 'kind'>) => invoke('setup.job.retry', { kind }),
  acknowledgeSetup: (token: string) => invoke('setup.acknowledge', { token }),
  visitSetup: (step: Field<'setup.visit', 'step'>) => invoke('setup.visit', { step }),
  acceptSetupPartial: ask('setup.partial'),
  prepareSetupHandoff: ask('setup.handoff'),
  setupDraft: ask('setup.draft.get'),
  saveSetupDraft: send('setup.draft.save'),
  setupSources: ask('setup.sources.list'),
  // Both types come from the channel's contract, so a kind or mode that the channel does not know
  // fails to compile; nothing checks them at run time here.
  chooseSetupSources: (
    kind: Field<'setup.sources.choose', 'kind'>,
    mode: Field<'setup.sources.choose', 'mode'>,
  ) => invoke('setup.sources.choose', { kind, mode }),
  selectSetupHistory: send('setup.sources.history'),
  removeSetupSource: (id: string) => invoke('setup.sources.remove', { id }),

  workingPicture: ask('workingPicture.get'),
  // The id goes with the revision of the picture that the caller holds, so the request says which
  // state of the picture the evidence is wanted for.
  workingPictureEvidence: (id: string, pictureRevision: string) =>
    invoke('workingPicture.evidence', { id, pictureRevision }),
  addWorkingContext: (text: string) => invoke('workingPicture.addContext', { text }),
  saveWorkingContext: (responsibilities: string) =>
    invoke('workingPicture.context', { responsibilities }),
  editWorkingPicture: send('workingPicture.edit'),
  addWorkingPriority: send('workingPicture.addPriority'),
  refreshWorkingPicture: ask('workingPicture.refresh'),

  policy: ask('policy.get'),
  hasForeignRights: ask('policy.hasForeignRights'),
  updatePolicy: send('policy.update'),
  connectorStatuses: (refresh = false) => invoke('connectors.status', { refresh }),
  // Unlike connectorStatuses, this has no default for refresh: each caller has to decide.
  connectorCatalog: (refresh: boolean, providerId?: string) =>
    invoke('connectors.catalog', { refresh, providerId }),
  updateConnectorAuthority: send('connectors.authority.update'),
  updateExternalAccountPreference: send('connectors.account.preference.update'),
}
