import type { z } from 'zod'
import { announcementChannels } from './announcementChannels.ts'
import { applicationChannels } from './applicationChannels.ts'
import { backupChannels } from './backupChannels.ts'
import { diagnosticsChannels } from './diagnosticsChannels.ts'
import { feedbackChannels } from './feedbackChannels.ts'
import { legalChannels } from './legalChannels.ts'
import { memoryChannels } from './memoryChannels.ts'
import { reportingChannels } from './reportingChannels.ts'
import { settingsChannels } from './settingsChannels.ts'
import { workspaceChannels } from './workspaceChannels.ts'

/** Every channel between the window and the main process. Both sides check payloads against it. */
export const ChannelContract = {
  ...applicationChannels,
  ...legalChannels,
  ...settingsChannels,
  ...diagnosticsChannels,
  ...announcementChannels,
  ...feedbackChannels,
  ...reportingChannels,
  ...workspaceChannels,
  ...memoryChannels,
  ...backupChannels,
}

type Table = typeof ChannelContract
type ChannelsWith<Side extends string> = {
  [C in keyof Table]: Table[C] extends Record<Side, z.ZodType> ? C : never
}[keyof Table]

export type RequestChannel = ChannelsWith<'request'>
export type EventChannel = ChannelsWith<'event'>

/** What a handler receives. */
export type RequestOf<C extends RequestChannel> = z.output<Table[C]['request']>
/** What a caller may pass: fields with a default can be absent. */
export type RequestInput<C extends RequestChannel> = z.input<Table[C]['request']>
export type ResponseOf<C extends RequestChannel> = z.output<Table[C]['response']>
export type EventOf<C extends EventChannel> = z.output<Table[C]['event']>
