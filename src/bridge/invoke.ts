import type {
  RequestChannel,
  RequestInput,
  ResponseOf,
} from '../shared/contract/ChannelContract.ts'
import { readAnswer } from '../shared/contract/readAnswer.ts'
import { listenTo, requestRecords } from './contract.ts'

const { request } = globalThis.pageMessaging

/** Asks the main process. Only what the contract allows gets through, in either direction. */
export async function invoke<C extends RequestChannel>(
  channel: C,
  payload: RequestInput<C>,
): Promise<ResponseOf<C>> {
  const records = await requestRecords(channel)
  const asked = records.request.parse(payload)
  const operationId = crypto.randomUUID()
  const start = performance.now()
  try {
    const answer = await request(channel, asked, { operationId })
    return readAnswer(records.response, answer) as ResponseOf<C>
  } finally {
    if (Date.now() < debugUntil && !channel.startsWith('diagnostics.')) {
      const durationMs = performance.now() - start
      // Loaded now, for the records of the log would hold up every start.
      void import('./requestLog.ts').then((log) => log.logRequest(operationId, durationMs))
    }
  }
}

let debugUntil = 0
listenTo('diagnostics.changed', (changed) => {
  debugUntil = changed.debugUntil === null ? 0 : Date.parse(changed.debugUntil)
})
