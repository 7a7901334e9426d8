/*
 * Offers the event subscriptions of the bridge as ready-made functions. The helper binds one event
 * name and looks up window.tav only when a listener is added, so loading the module needs no
 * window. The names are derived from the bridge's type, and the satisfies clause at the end stops
 * the build when one has no entry or an entry has no event.
 */
import type { Bridge } from './requests.ts'

/**
 * Keeps the keys of the bridge that begin with “on”: onRunEvent stays, invoke drops out.
 */
type Subscription = Extract<keyof Bridge, `on${string}`>

/**
 * The name is inferred as a literal, so the listener has the type of that one event. Inside,
 * TypeScript can't tie the name to the listener, hence the cast to never; the outer signature does
 * the checking.
 */
const on =
  <Name extends Subscription>(name: Name) =>
  (listener: Parameters<Bridge[Name]>[0]) =>
    window.tav[name](listener as never)

/** Each takes a listener and returns the end of the subscription. */
export const subscriptions = {
  onWindowForegroundChanged: on('onWindowForegroundChanged'),
  onApplicationInformationOpen: on('onApplicationInformationOpen'),
  onBackgroundOperationChanged: on('onBackgroundOperationChanged'),
  onLegalOpen: on('onLegalOpen'),
  onFeedbackOpen: on('onFeedbackOpen'),
  onAnnouncementsChanged: on('onAnnouncementsChanged'),
  onAnnouncementsOpen: on('onAnnouncementsOpen'),
  onDiagnosticsChanged: on('onDiagnosticsChanged'),
  onDiagnosticsOpen: on('onDiagnosticsOpen'),

  onWorkspaceProviderChanged: on('onWorkspaceProviderChanged'),
  onWorkspaceEvent: on('onWorkspaceEvent'),
  onWorkspaceProblemsChanged: on('onWorkspaceProblemsChanged'),
  onWorkspaceTimezoneChanged: on('onWorkspaceTimezoneChanged'),
  onHealthProgress: on('onHealthProgress'),
  onLibraryImportProgress: on('onLibraryImportProgress'),
  onBackupProgress: on('onBackupProgress'),

  onRoutineStorageChanged: on('onRoutineStorageChanged'),
  onRoutineStateChanged: on('onRoutineStateChanged'),
  onRoutineProgress: on('onRoutineProgress'),
  onRoutineOpen: on('onRoutineOpen'),
  onMaintenanceBatchProgress: on('onMaintenanceBatchProgress'),

  onBriefingChanged: on('onBriefingChanged'),
  onCalendarChanged: on('onCalendarChanged'),
  onValueMetricsChanged: on('onValueMetricsChanged'),
  onEmailTriageChanged: on('onEmailTriageChanged'),
  onLinkedInChanged: on('onLinkedInChanged'),
  onContentPulseChanged: on('onContentPulseChanged'),
  onSetupChanged: on('onSetupChanged'),
  onSetupOpen: on('onSetupOpen'),

  onRunEvent: on('onRunEvent'),
  onConversationQueueChanged: on('onConversationQueueChanged'),
  onConversationImportProgress: on('onConversationImportProgress'),
} satisfies Record<Subscription, unknown>
