/*
 * Builds the functions by which the page subscribes to events. Most add one listener per callback
 * through `listenTo` and hand back its remover. The window's foreground state and the `onceHeard`
 * channels are heard from the moment this module loads, each through one listener that serves a
 * set of callbacks, so that what comes before the first callback isn't lost.
 */
import type { EventChannel, EventOf } from '../shared/contract/ChannelContract.ts'
import { listenTo } from './contract.ts'

/** Tells the page about an event and what it carries. */
const on =
  <C extends EventChannel>(channel: C) =>
  (callback: (payload: EventOf<C>) => void) =>
    listenTo(channel, callback)

/** Tells the page only that an event has happened. */
const onNotice = (channel: EventChannel) => (callback: () => void) =>
  listenTo(channel, () => callback())

/** Each takes a callback and returns the end of the subscription. */
export const subscriptions = {
  onWindowForegroundChanged: createForegroundSubscription(),
  onApplicationInformationOpen: onceHeard('app.information.open'),
  onBackgroundOperationChanged: on('settings.background.changed'),
  onWorkspaceProviderChanged: on('settings.aiProvider.changed'),
  onAnnouncementsChanged: onNotice('announcements.changed'),
  onAnnouncementsOpen: onNotice('announcements.open'),
  onFeedbackOpen: onNotice('feedback.open'),
  onDiagnosticsChanged: onNotice('diagnostics.changed'),
  onDiagnosticsOpen: onNotice('diagnostics.open'),
  onLegalOpen: (callback: (document: EventOf<'legal.open'>['document']) => void) =>
    listenTo('legal.open', ({ document }) => callback(document)),

  onWorkspaceEvent: on('workspace.event'),
  onWorkspaceProblemsChanged: on('workspace.problems.changed'),
  onWorkspaceTimezoneChanged: on('workspace.timezone.changed'),
  onLibraryImportProgress: on('library.import.progress'),
  onBackupProgress: on('backup.progress'),
  onHealthProgress: on('health.progress'),

  onSetupChanged: on('setup.changed'),
  onSetupOpen: onNotice('setup.open'),
  onCalendarChanged: onNotice('calendar.changed'),
  onLinkedInChanged: onNotice('linkedin.changed'),
  onContentPulseChanged: onNotice('linkedin.content.changed'),
  onEmailTriageChanged: onNotice('email.triage.changed'),
  onBriefingChanged: on('briefing.changed'),
  onValueMetricsChanged: on('value-metrics.changed'),

  onRunEvent: on('runtime.event'),
  onConversationQueueChanged: on('runtime.queue.changed'),
  onConversationImportProgress: on('runtime.conversationImports.progress'),

  onRoutineStorageChanged: on('routines.storage.changed'),
  onRoutineStateChanged: on('routines.state.changed'),
  onRoutineProgress: on('routines.progress'),
  onMaintenanceBatchProgress: on('routines.decisions.progress'),
  onRoutineOpen: onceHeard('routines.open'),
}

/** Gives the state at once, then each change of it. */
function createForegroundSubscription() {
  const subscribers = new Set<(foreground: boolean) => void>()
  // Until the first event the window counts as not in the foreground, and a first event that says
  // the same tells nobody anything.
  let current = false
  listenTo('app.windowForeground.changed', ({ foreground }) => {
    if (foreground === current) return
    current = foreground
    for (const subscriber of subscribers) subscriber(current)
  })

  return (callback: (foreground: boolean) => void) => {
    subscribers.add(callback)
    // Runs before the caller has the function that ends the subscription, so the callback can't
    // use it on this first call.
    callback(current)
    return () => void subscribers.delete(callback)
  }
}

/** What was asked for before the page was ready waits for the first who can show it. */
function onceHeard<C extends EventChannel>(channel: C) {
  const subscribers = new Set<(payload: EventOf<C>) => void>()
  let waiting: EventOf<C> | undefined
  listenTo(channel, (payload) => {
    // Only the last payload is kept: of two that come while nobody listens, the second is
    // delivered. This also holds after every subscriber has left.
    if (subscribers.size === 0) waiting = payload
    for (const subscriber of subscribers) subscriber(payload)
  })

  return (callback: (payload: EventOf<C>) => void) => {
    subscribers.add(callback)
    if (waiting) callback(waiting)
    // The first subscriber takes it; a later one hears only new events.
    waiting = undefined
    // A set holds a function once, so if the same one subscribes twice, either remover ends both.
    return () => void subscribers.delete(callback)
  }
}
