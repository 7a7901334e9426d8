import * as z from 'zod'
import { productErrorCodeSchema } from './errors/ProductError.ts'

/**
 * What the main process may ask of a background process, and what that announces by itself. Written
 * like the channels of the window, with `request` and `event`.
 */
export type ProcessProtocol = Record<string, RequestEntry | { event: z.ZodType }>

export interface RequestEntry {
  request: z.ZodType
  response: z.ZodType
  /** What the process tells while it works on an answer. */
  progress?: z.ZodType
}

type EntriesWith<P, Side extends string> = {
  [Name in keyof P]: Side extends keyof P[Name] ? Name : never
}[keyof P] &
  string
type Field<P, Name extends keyof P, Side extends string> = P[Name] extends {
  [S in Side]: infer Schema extends z.ZodType
}
  ? Schema
  : never

export type ProcessRequest<P> = EntriesWith<P, 'request'>
export type ProcessEvent<P> = EntriesWith<P, 'event'>
export type RequestSchema<P, Name extends keyof P> = Field<P, Name, 'request'>
export type ResponseSchema<P, Name extends keyof P> = Field<P, Name, 'response'>
export type ProgressSchema<P, Name extends keyof P> = Field<P, Name, 'progress'>
export type EventSchema<P, Name extends keyof P> = Field<P, Name, 'event'>

/** What the client sends, whatever the protocol. */
export const messageToProcessSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('request'),
    requestId: z.string(),
    name: z.string(),
    request: z.unknown(),
  }),
  z.object({ type: z.literal('cancel'), requestId: z.string() }),
])
export type MessageToProcess = z.infer<typeof messageToProcessSchema>

/** What the process sends. */
export const messageFromProcessSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('ready') }),
  z.object({ type: z.literal('response'), requestId: z.string(), value: z.unknown() }),
  z.object({
    type: z.literal('failure'),
    requestId: z.string(),
    code: productErrorCodeSchema,
    message: z.string(),
    detail: z.record(z.string(), z.unknown()),
    /** The system's own name for it, when the disk was full. */
    fullDiskCode: z.string().optional(),
  }),
  z.object({ type: z.literal('progress'), requestId: z.string(), value: z.unknown() }),
  z.object({ type: z.literal('event'), name: z.string(), value: z.unknown() }),
])
export type MessageFromProcess = z.infer<typeof messageFromProcessSchema>
