/*
 * Answers the requests that reach a background process over its private port. Each request gets an
 * abort controller under its id, passes through the queue, and has its handler run on the parsed
 * input; the response or failure goes back under the same id, after any progress. A cancel only
 * aborts the signal, so a handler that has begun must heed it to stop early.
 */
import type * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isFullDiskCode, systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import {
  type EventSchema,
  type MessageFromProcess,
  type MessageToProcess,
  messageToProcessSchema,
  type ProcessEvent,
  type ProcessProtocol,
  type ProcessRequest,
  type ProgressSchema,
  type RequestEntry,
  type RequestSchema,
  type ResponseSchema,
} from '../../shared/processProtocol.ts'
import type { DiagnosticOrigin } from '../../shared/records/diagnostics.ts'
import type { ServicePort } from '../Desktop.ts'
import { connectMainProcess } from './connectMainProcess.ts'

interface Options<P> {
  protocol: P
  handlers: {
    [Name in ProcessRequest<P>]: (
      request: z.output<RequestSchema<P, Name>>,
      call: Call<z.input<ProgressSchema<P, Name>>>,
    ) => Answer<z.input<ResponseSchema<P, Name>>>
  }
  /** Begins no request before the one before it is answered. */
  oneAtATime?: boolean
}

type Answer<T> = T | Promise<T>

interface Call<Progress> {
  /** Aborted when nobody waits for the answer any more. */
  signal: AbortSignal
  report(progress: Progress): void
}

/** Called once, by the entry of a background process: answers what the main process asks. */
export function serveRequests<P extends ProcessProtocol>(
  origin: DiagnosticOrigin,
  { protocol, handlers, oneAtATime = false }: Options<P>,
) {
  const queue = new KeyedSerialQueue()
  const calls = new Map<string, AbortController>()
  let main: ServicePort | undefined
  // Until `connected` has set the port, messages are dropped, not kept for later.
  const post = (message: MessageFromProcess) => main?.post(message)

  const answer = async ({ requestId, name, request }: Request, signal: AbortSignal) => {
    const report = (value: unknown) => post({ type: 'progress', requestId, value })
    try {
      // A request cancelled while it waited in the queue ends here as a failure, and its handler
      // never starts.
      signal.throwIfAborted()
      const entry = protocol[name] as RequestEntry
      const handler = handlers[name as ProcessRequest<P>]
      // Parsed inside the `try`, so that malformed input is answered with a failure too.
      const value = await handler(entry.request.parse(request) as never, { signal, report })
      post({ type: 'response', requestId, value })
    } catch (failure) {
      post({ type: 'failure', requestId, ...describeFailure(failure) })
    } finally {
      // From here on a late cancel finds no controller and does nothing.
      calls.delete(requestId)
    }
  }

  connectMainProcess(origin, {
    connected(port) {
      // Set before the post, or `ready` itself would be dropped.
      main = port
      post({ type: 'ready' })
    },
    receive(received) {
      // What does not fit the schema leaves `message` undefined, and both checks below pass over
      // it.
      const { data: message } = messageToProcessSchema.safeParse(received)
      if (message?.type === 'cancel') calls.get(message.requestId)?.abort()
      if (message?.type !== 'request') return
      const call = new AbortController()
      // Entered before queueing, so that a cancel also reaches a request that still waits.
      calls.set(message.requestId, call)
      // Each its own key, or one for all.
      queue.run(oneAtATime ? '' : message.requestId, () => answer(message, call.signal))
    },
  })

  return {
    announce<Name extends ProcessEvent<P>>(name: Name, value: z.input<EventSchema<P, Name>>) {
      post({ type: 'event', name, value })
    },
  }
}

type Request = Extract<MessageToProcess, { type: 'request' }>

/** Classes do not survive the way to the main process. */
function describeFailure(failure: unknown) {
  const { message } = failure instanceof Error ? failure : { message: String(failure) }
  if (failure instanceof ProductError) {
    return { code: failure.code, message, detail: failure.detail }
  }
  const code = systemErrorCode(failure)
  return {
    code: 'internal' as const,
    message,
    detail: {},
    ...(isFullDiskCode(code) && { fullDiskCode: code }),
  }
}
