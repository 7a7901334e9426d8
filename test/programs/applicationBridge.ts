import '../../src/bridge/bridge.ts'
import { invoke } from '../../src/bridge/invoke.ts'

const { listen, request } = globalThis.pageMessaging

// Asks in the name of the page, which has the same `invoke`.
listen('test.invoke', async (message) => {
  const { id, channel, payload } = message as { id: number; channel: never; payload: never }
  const answer = await invoke(channel, payload).then(
    (value) => ({ id, value }),
    (error: Error) => ({ id, failure: error.message }),
  )
  request('test.answer', answer)
})
// The page is there.
request('test.answer', { id: 0 })
