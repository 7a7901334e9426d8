import * as z from 'zod'
import {
  calendarEventReferenceSchema,
  calendarEventSchema,
  calendarScanProgressSchema,
} from '../../../shared/records/calendar.ts'
import {
  mailMessageSchema,
  mailReadTargetSchema,
  mailThreadSchema,
} from '../../../shared/records/emailTriage.ts'
import { calendarDateSchema, offsetDateTimeSchema } from '../../../shared/records/scalars.ts'
import { sourceAccessSchema } from '../../../shared/records/sources.ts'

const shared = {
  access: sourceAccessSchema,
  from: offsetDateTimeSchema,
  through: offsetDateTimeSchema,
  /** The listing and all reads have ended without a failure. */
  complete: z.boolean(),
  /** When it was last saved; null before the first time. */
  observedAt: offsetDateTimeSchema.nullable(),
}

/** What was read of a mailbox so far, for one range of dates. */
const mailCaptureProgressSchema = z.strictObject({
  ...shared,
  threads: z.array(mailThreadSchema).max(20_000),
  readMessageIds: z.array(z.string().min(1)).max(100_000),
  /** Where the listing goes on. */
  cursor: z.string().nullable(),
  scanComplete: z.boolean(),
  /** Still to read. */
  pending: z.array(mailReadTargetSchema).max(20_000),
})
export type MailCaptureProgress = z.infer<typeof mailCaptureProgressSchema>

/** The same for a calendar. */
const calendarCaptureProgressSchema = z.strictObject({
  ...shared,
  /** The first day that isn't read whole. */
  nextDate: calendarDateSchema,
  /** How far the days after it have come. */
  progress: calendarScanProgressSchema.nullable(),
  events: z.array(calendarEventSchema).max(20_000),
})
export type CalendarCaptureProgress = z.infer<typeof calendarCaptureProgressSchema>

export type SourceInventory = MailCaptureProgress | CalendarCaptureProgress

// An inventory is saved as many small facts, so that little has to be written when it grows.

const mailHeaderSchema = mailCaptureProgressSchema.omit({
  threads: true,
  readMessageIds: true,
  pending: true,
})
const calendarHeaderSchema = calendarCaptureProgressSchema
  .omit({ events: true, progress: true })
  .extend({
    progress: calendarScanProgressSchema.omit({ events: true, cancelled: true }).nullable(),
  })

const threadFactSchema = z.strictObject({
  kind: z.literal('thread'),
  value: mailThreadSchema.omit({ messages: true }),
})
const messageFactSchema = z.strictObject({
  kind: z.literal('message'),
  threadId: z.string(),
  value: mailMessageSchema,
})

export const sourceFactSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('capture-mail-records-1'), value: mailHeaderSchema }),
  threadFactSchema,
  messageFactSchema,
  z.strictObject({ kind: z.literal('read'), value: z.string().min(1) }),
  z.strictObject({ kind: z.literal('pending'), value: mailReadTargetSchema }),
  z.strictObject({ kind: z.literal('capture-calendar-records-1'), value: calendarHeaderSchema }),
  z.strictObject({ kind: z.literal('event'), value: calendarEventSchema }),
  z.strictObject({ kind: z.literal('scan-event'), value: calendarEventSchema }),
  z.strictObject({ kind: z.literal('cancelled'), value: calendarEventReferenceSchema }),
])
export type SourceFact = z.infer<typeof sourceFactSchema>

export function* factsOf(inventory: SourceInventory): Generator<SourceFact> {
  if ('threads' in inventory) {
    const { threads, readMessageIds, pending, ...header } = inventory
    yield { kind: 'capture-mail-records-1', value: header }
    for (const { messages, ...thread } of threads) {
      yield { kind: 'thread', value: thread }
      const { threadId } = thread
      for (const value of messages) yield { kind: 'message', threadId, value }
    }
    for (const value of readMessageIds) yield { kind: 'read', value }
    for (const value of pending) yield { kind: 'pending', value }
    return
  }
  const { events, progress, ...header } = inventory
  const { events: scanned = [], cancelled = [], ...scan } = progress ?? {}
  const value = { ...header, progress: progress && (scan as typeof progress) }
  yield { kind: 'capture-calendar-records-1', value }
  for (const event of events) yield { kind: 'event', value: event }
  for (const event of scanned) yield { kind: 'scan-event', value: event }
  for (const reference of cancelled) yield { kind: 'cancelled', value: reference }
}

/** By what a fact is told from all others of its kind. */
export function identityOfFact(fact: SourceFact) {
  switch (fact.kind) {
    case 'thread':
      return [fact.kind, fact.value.threadId]
    case 'message':
      return [fact.kind, fact.threadId, fact.value.messageId]
    case 'event':
    case 'scan-event':
      return [fact.kind, fact.value.eventKey]
    default:
      return [fact.kind, fact.value]
  }
}
