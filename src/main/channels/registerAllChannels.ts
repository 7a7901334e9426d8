/*
 * Puts the handlers of all channel families in place in one synchronous pass. It merges the
 * services into a single object, builds one registrar from it and hands both to each family, which
 * takes from the object what it names in its own parameters. The registrar wraps every handler in
 * the sender check, the parsing of request and answer and the encoding of failures, so a family
 * deals only with its own work. A new family has to be entered in the list as well, or its
 * requests stay without a handler.
 */
import type { ApplicationServices } from '../ApplicationServices.ts'
import { registerAnnouncementChannels } from './announcementChannels.ts'
import { registerApplicationChannels } from './applicationChannels.ts'
import { registerBackupChannels } from './backupChannels.ts'
import { registerBriefingChannels } from './briefingChannels.ts'
import { registerCalendarChannels } from './calendarChannels.ts'
import { registerConnectorChannels } from './connectorChannels.ts'
import { registerConversationChannels } from './conversationChannels.ts'
import { registerConversationContextChannels } from './conversationContextChannels.ts'
import { registerConversationImportChannels } from './conversationImportChannels.ts'
import { registerDashboardChannels } from './dashboardChannels.ts'
import { registerDictationChannels } from './dictationChannels.ts'
import { registerEmailChannels } from './emailChannels.ts'
import { registerExternalChannels } from './externalChannels.ts'
import { registerFeedbackChannels } from './feedbackChannels.ts'
import { registerHealthChannels } from './healthChannels.ts'
import { registerLegalChannels } from './legalChannels.ts'
import { registerLibraryChannels } from './libraryChannels.ts'
import { registerLinkedInChannels } from './linkedInChannels.ts'
import { registerMemoryChannels } from './memoryChannels.ts'
import { registerObligationChannels } from './obligationChannels.ts'
import { registerPolicyChannels } from './policyChannels.ts'
import { createRegisterChannel } from './registerChannel.ts'
import { registerReportingChannels } from './reportingChannels.ts'
import { registerRoutineChannels } from './routineChannels.ts'
import { registerRuntimeChannels } from './runtimeChannels.ts'
import { registerRuntimeSetupChannels } from './runtimeSetupChannels.ts'
import { registerSettingsChannels } from './settingsChannels.ts'
import { registerSetupChannels } from './setupChannels.ts'
import { registerValueMetricChannels } from './valueMetricChannels.ts'
import { registerWorkingPictureChannels } from './workingPictureChannels.ts'
import { registerWorkspaceChannels } from './workspaceChannels.ts'

/** One for each family of the contract. */
const families = [
  registerAnnouncementChannels,
  registerApplicationChannels,
  registerBackupChannels,
  registerBriefingChannels,
  registerCalendarChannels,
  registerConnectorChannels,
  registerConversationChannels,
  registerConversationContextChannels,
  registerConversationImportChannels,
  registerDashboardChannels,
  registerDictationChannels,
  registerEmailChannels,
  registerExternalChannels,
  registerFeedbackChannels,
  registerHealthChannels,
  registerLegalChannels,
  registerLibraryChannels,
  registerLinkedInChannels,
  registerMemoryChannels,
  registerObligationChannels,
  registerPolicyChannels,
  registerReportingChannels,
  registerRoutineChannels,
  registerRuntimeChannels,
  registerRuntimeSetupChannels,
  registerSettingsChannels,
  registerSetupChannels,
  registerValueMetricChannels,
  registerWorkingPictureChannels,
  registerWorkspaceChannels,
]

/** Gives every request of the window its handler; must run before the window exists. */
export function registerAllChannels(services: ApplicationServices) {
  // Lifts the members of `desktop`, among them `channels`, to the level of the services, where the
  // registrar looks for them. Where both have a member of the same name, the later spread wins, so
  // the one of the services counts.
  const needs = { ...services.desktop, ...services }
  // Made once for all families, because the registrar holds the reader through which equal reads
  // are shared.
  const register = createRegisterChannel(needs)
  // Nothing is awaited, so a family must register its channels before it returns.
  for (const registerFamily of families) registerFamily(register, needs)
}
