/*
 * Wraps the channels behind the user's day as functions, one request for each call. Many changes
 * carry an expectedRevision, the state the caller last read, so that the receiver can recognise
 * one based on old data. Types shared by several methods are taken from a single channel's
 * contract, and the compiler then checks them against the other channels that use them.
 */
import { ask, type Field, invoke, send } from './requests.ts'

type Range = Field<'calendar.open', 'range'>
/**
 * Taken from the update channel but also used when a candidate is edited and accepted, so the
 * three channels have to accept the same patch or this file stops compiling.
 */
type TaskPatch = Field<'obligations.update', 'patch'>
/**
 * Taken from the channel for all candidates and used for today's as well; both must accept the
 * same values.
 */
type Disposition = Field<'obligations.review.all.resolve', 'disposition'>

/** The user's day: briefing, calendar, tasks, mail and what the other sources bring. */
export const todayRequests = {
  dailyBriefing: (localDate: string) => invoke('briefing.get', { localDate }),
  // The revision says which state of that day's briefing was seen; the date alone would not.
  markDailyBriefingViewed: (localDate: string, revision: string) =>
    invoke('briefing.viewed', { localDate, revision }),
  dailyBriefingEvidence: (localDate: string, evidenceId: string) =>
    invoke('briefing.evidence', { localDate, evidenceId }),
  calendar: send('calendar.get'),
  refreshCalendar: send('calendar.refresh'),
  // The key goes along with the range, so a caller has to keep the range for which it got the
  // event.
  openCalendarEvent: (range: Range, eventKey: string, target: Field<'calendar.open', 'target'>) =>
    invoke('calendar.open', { range, eventKey, target }),
  valueMetricCatalog: ask('value-metrics.catalog'),
  valueMetric: (
    metricId: Field<'value-metrics.query', 'metricId'>,
    period: Field<'value-metrics.query', 'period'>,
  ) => invoke('value-metrics.query', { metricId, period }),
  dashboard: ask('dashboard.get'),
  saveDashboard: (dashboard: Field<'dashboard.save', 'dashboard'>) =>
    invoke('dashboard.save', { dashboard }),
  resetDashboard: ask('dashboard.reset'),
  dashboardDateContext: ask('dashboard.context.get'),

  todayObligations: ask('obligations.today'),
  weekObligations: ask('obligations.week'),
  obligationLedger: send('obligations.ledger'),
  // Without arguments the request is { cursor: null, limit: 100 }; the cursor is sent even when
  // there is none.
  todayObligationReview: (cursor: string | null = null, limit = 100) =>
    invoke('obligations.review.today', { cursor, limit }),
  obligationReview: (cursor: string | null = null, limit = 100) =>
    invoke('obligations.review.all', { cursor, limit }),
  resolveTodayObligationCandidates: (candidateIds: string[], disposition: Disposition) =>
    invoke('obligations.review.today.resolve', { candidateIds, disposition }),
  // Differs from resolveTodayObligationCandidates in the channel alone. The arguments are of the
  // same types, so the compiler won't notice when one is called for the other.
  resolveObligationCandidates: (candidateIds: string[], disposition: Disposition) =>
    invoke('obligations.review.all.resolve', { candidateIds, disposition }),
  editAndAcceptTodayObligationCandidate: (candidateId: string, patch: TaskPatch) =>
    invoke('obligations.review.today.editAccept', { candidateId, patch }),
  editAndAcceptObligationCandidate: (candidateId: string, patch: TaskPatch) =>
    invoke('obligations.review.all.editAccept', { candidateId, patch }),
  // The scope becomes the last part of the channel's name: 'today' gives
  // obligations.evidence.today and 'full' gives obligations.evidence.full. Its literal type lets
  // the compiler check both names against the contract, so widening it to string would break the
  // call.
  obligationEvidence: (obligationId: string, sourceId: string, scope: 'today' | 'full' = 'today') =>
    invoke(`obligations.evidence.${scope}`, { obligationId, sourceId }),
  createObligation: send('obligations.create'),
  getObligation: (obligationId: string) => invoke('obligations.get', { obligationId }),
  // Take the expectedRevision from the same record on which the patch is based. A newer one would
  // hide that the patch rests on older data.
  updateObligation: (obligationId: string, expectedRevision: string, patch: TaskPatch) =>
    invoke('obligations.update', { obligationId, expectedRevision, patch }),
  completeObligation: (obligationId: string, expectedRevision: string) =>
    invoke('obligations.complete', { obligationId, expectedRevision }),
  reopenObligation: (obligationId: string, expectedRevision: string) =>
    invoke('obligations.reopen', { obligationId, expectedRevision }),
  dismissObligation: (obligationId: string, expectedRevision: string) =>
    invoke('obligations.dismiss', { obligationId, expectedRevision }),
  obligationPreferences: ask('obligations.preferences.get'),
  updateObligationPreferences: send('obligations.preferences.update'),
  obligationCaptureActivity: (limit = 50) => invoke('obligations.capture.activity', { limit }),
  obligationCaptureStatus: ask('obligations.capture.status'),

  emailTriage: ask('email.triage.get'),
  emailThread: (threadId: string) => invoke('email.thread.get', { threadId }),
  // Goes to another channel than emailThread, though both take just a threadId, so the two can't
  // stand in for each other.
  readEmailThread: (threadId: string) => invoke('email.thread.read', { threadId }),
  // The flag is sent as given, so one method serves both directions.
  dismissEmail: (threadId: string, dismissed: boolean) =>
    invoke('email.thread.dismiss', { threadId, dismissed }),
  openEmail: (threadId: string) => invoke('email.thread.open', { threadId }),
  generateEmailDraft: (threadId: string, mode: Field<'email.draft.generate', 'mode'>) =>
    invoke('email.draft.generate', { threadId, mode }),
  editEmailDraft: send('email.draft.edit'),
  // Carries no text of the draft, only the revision to be saved; changes to the text go through
  // editEmailDraft.
  saveEmailDraft: (threadId: string, expectedRevision: string) =>
    invoke('email.draft.save', { threadId, expectedRevision }),

  linkedin: ask('linkedin.get'),
  linkedInStatus: (refresh = false) => invoke('linkedin.status', { refresh }),
  configureLinkedIn: send('linkedin.configure'),
  selectLinkedIn: (profileUrl: string) => invoke('linkedin.select', { profileUrl }),
  editLinkedIn: send('linkedin.edit'),
  refreshLinkedIn: ask('linkedin.refresh'),
  // A call without an address sends null rather than leaving the field out. The same holds for
  // openContentPulse.
  openLinkedIn: (url: string | null = null) => invoke('linkedin.open', { url }),
  contentPulse: ask('linkedin.content.get'),
  contentPulseStatus: (refresh = false) => invoke('linkedin.content.status', { refresh }),
  // The revision is a number here and in clearContentPulse, while those of tasks and email drafts
  // are strings.
  configureContentPulse: (
    settings: Field<'linkedin.content.configure', 'settings'>,
    expectedRevision: number,
  ) => invoke('linkedin.content.configure', { settings, expectedRevision }),
  selectContentPulseAccount: (profileUrl: string) =>
    invoke('linkedin.content.select', { profileUrl }),
  refreshContentPulse: ask('linkedin.content.refresh'),
  clearContentPulse: (account: string, expectedRevision: number) =>
    invoke('linkedin.content.clear', { account, expectedRevision }),
  exportContentPulse: ask('linkedin.content.export'),
  openContentPulse: (url: string | null = null) => invoke('linkedin.content.open', { url }),
}
