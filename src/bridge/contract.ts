import type * as z from 'zod'
import type { EventChannel, EventOf } from '../shared/contract/ChannelContract.ts'
import { loadChannel } from '../shared/contract/loadChannel.ts'

const { listen } = globalThis.pageMessaging

/** What a request channel takes and gives; the page may ask for one that doesn't exist. */
export async function requestRecords(channel: string) {
  const entry = await loadChannel(channel)
  if (!entry || !('request' in entry)) throw new Error(`There is no request "${channel}".`)
  return entry as { request: z.ZodType; response: z.ZodType }
}

/** Ends with the delivery of the last event, for a record that loads must not let others pass. */
let delivered = Promise.resolve()

/** Hears the valid events of a channel; the page must never see one that breaks its record. */
export function listenTo<C extends EventChannel>(
  channel: C,
  listener: (payload: EventOf<C>) => void,
) {
  const deliver = async (payload: unknown) => {
    const { event } = (await loadChannel(channel)) as { event: z.ZodType }
    const { success, data } = event.safeParse(payload)
    if (success && !ended) listener(data as EventOf<C>)
  }
  let ended = false
  const remove = listen(channel, (payload) => {
    delivered = delivered.then(() => deliver(payload)).catch(reportError)
  })
  return () => {
    ended = true
    remove()
  }
}
