/*
 * Joins the channels of all families into one table and derives from it the types that callers and
 * handlers use. Each entry holds zod schemas, either a request with its response or an event, and
 * the types below sort channel names by which of these they have. A channel added to a family
 * therefore gets its types without a change here. The spreads run in order, so of two entries with
 * the same name the later one would replace the earlier without an error.
 */
import type * as z from 'zod'
import { announcementChannels } from './announcementChannels.ts'
import { applicationChannels } from './applicationChannels.ts'
import { backupChannels } from './backupChannels.ts'
import { briefingChannels } from './briefingChannels.ts'
import { calendarChannels } from './calendarChannels.ts'
import { connectorChannels } from './connectorChannels.ts'
import { conversationChannels } from './conversationChannels.ts'
import { conversationContextChannels } from './conversationContextChannels.ts'
import { conversationImportChannels } from './conversationImportChannels.ts'
import { dashboardChannels } from './dashboardChannels.ts'
import { diagnosticsChannels } from './diagnosticsChannels.ts'
import { dictationChannels } from './dictationChannels.ts'
import { emailChannels } from './emailChannels.ts'
import { externalChannels } from './externalChannels.ts'
import { feedbackChannels } from './feedbackChannels.ts'
import { healthChannels } from './healthChannels.ts'
import { legalChannels } from './legalChannels.ts'
import { libraryChannels } from './libraryChannels.ts'
import { linkedInChannels } from './linkedInChannels.ts'
import { memoryChannels } from './memoryChannels.ts'
import { obligationChannels } from './obligationChannels.ts'
import { policyChannels } from './policyChannels.ts'
import { reportingChannels } from './reportingChannels.ts'
import { routineChannels } from './routineChannels.ts'
import { runtimeChannels } from './runtimeChannels.ts'
import { runtimeSetupChannels } from './runtimeSetupChannels.ts'
import { settingsChannels } from './settingsChannels.ts'
import { setupChannels } from './setupChannels.ts'
import { startChannels } from './startChannels.ts'
import { valueMetricChannels } from './valueMetricChannels.ts'
import { workingPictureChannels } from './workingPictureChannels.ts'
import { workspaceChannels } from './workspaceChannels.ts'

/** Every channel between the window and the main process. Both sides check payloads against it. */
export const ChannelContract = {
  ...startChannels,
  ...applicationChannels,
  ...legalChannels,
  ...externalChannels,
  ...settingsChannels,
  ...dashboardChannels,
  ...valueMetricChannels,
  ...announcementChannels,
  ...feedbackChannels,
  ...reportingChannels,
  ...diagnosticsChannels,
  ...dictationChannels,
  ...workspaceChannels,
  ...memoryChannels,
  ...libraryChannels,
  ...backupChannels,
  ...healthChannels,
  ...runtimeSetupChannels,
  ...runtimeChannels,
  ...conversationChannels,
  ...conversationImportChannels,
  ...conversationContextChannels,
  ...connectorChannels,
  ...policyChannels,
  ...setupChannels,
  ...workingPictureChannels,
  ...routineChannels,
  ...obligationChannels,
  ...briefingChannels,
  ...calendarChannels,
  ...emailChannels,
  ...linkedInChannels,
}

type Table = typeof ChannelContract
/**
 * Maps each channel to its own name when its entry has the given side and to never otherwise;
 * indexing with all keys then makes a union, from which never disappears. For 'request',
 * 'calendar.get' stays and 'calendar.changed' drops out. A misspelt side gives never rather than
 * an error.
 */
type ChannelsWith<Side extends string> = {
  [C in keyof Table]: Side extends keyof Table[C] ? C : never
}[keyof Table]

/**
 * These unions limit the types below, so asking for the response of an event channel does not
 * compile.
 */
export type RequestChannel = ChannelsWith<'request'>
export type EventChannel = ChannelsWith<'event'>

/** What a handler receives. */
export type RequestOf<C extends RequestChannel> = z.output<Table[C]['request']>
/** What a caller may pass: fields with a default can be absent. */
export type RequestInput<C extends RequestChannel> = z.input<Table[C]['request']>
/**
 * The response after parsing, with defaults filled in and transformations applied.
 */
export type ResponseOf<C extends RequestChannel> = z.output<Table[C]['response']>
/**
 * Also the parsed form: a 'workspace.event' sent without memoryChanges has an empty list here.
 */
export type EventOf<C extends EventChannel> = z.output<Table[C]['event']>
