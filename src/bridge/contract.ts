import type * as z from 'zod'
import {
  ChannelContract,
  type EventChannel,
  type EventOf,
  type RequestChannel,
} from '../shared/contract/ChannelContract.ts'

const { listen } = globalThis.pageMessaging

/** What a request channel takes and gives; the page may ask for one that doesn't exist. */
export function requestRecords(channel: string) {
  const entry = ChannelContract[channel as RequestChannel]
  if (!entry || !('request' in entry)) throw new Error(`There is no request "${channel}".`)
  return entry as { request: z.ZodType; response: z.ZodType }
}

/** Hears the valid events of a channel; the page must never see one that breaks its record. */
export function listenTo<C extends EventChannel>(
  channel: C,
  listener: (payload: EventOf<C>) => void,
) {
  const record: z.ZodType = ChannelContract[channel].event
  return listen(channel, (payload) => {
    const { success, data } = record.safeParse(payload)
    if (success) listener(data as EventOf<C>)
  })
}
