import type * as z from 'zod'
import type { ChannelSender, DesktopChannels } from '../../platform/Desktop.ts'
import { CoalescedReader, WorkRefreshError } from '../../shared/CoalescedReader.ts'
import {
  ChannelContract,
  type EventChannel,
  type EventOf,
  type RequestChannel,
  type RequestOf,
  type ResponseOf,
} from '../../shared/contract/ChannelContract.ts'
import { readAnswer } from '../../shared/contract/readAnswer.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { ServiceError } from '../../shared/errors/ServiceError.ts'
import { describeStorageFailure } from '../../shared/errors/storageErrors.ts'
import type { ShellState } from '../ShellState.ts'

type ChannelHandler<C extends RequestChannel> = (
  request: RequestOf<C>,
  sender: ChannelSender,
) => ResponseOf<C> | Promise<ResponseOf<C>>

/** Binds a request channel to its handler for the life of the process. */
export type RegisterChannel = <C extends RequestChannel>(
  channel: C,
  handler: ChannelHandler<C>,
) => void

/** Announces something to the main window; false when there is none to hear it. */
export type SendToWindow = <C extends EventChannel>(channel: C, payload: EventOf<C>) => boolean

/** Runs a call as a diagnostic operation of its own; the carrier is what the bridge sent along. */
export type TraceChannelOperation = <T>(
  channel: string,
  work: () => Promise<T>,
  carrier: unknown,
) => Promise<T>

interface RegistrarNeeds {
  channels: DesktopChannels
  shell: ShellState
  trace: TraceChannelOperation
}

export function createRegisterChannel({ channels, shell, trace }: RegistrarNeeds): RegisterChannel {
  const reader = new CoalescedReader(8_000)

  return (channel, handler) => {
    const entry: { request: z.ZodType; response: z.ZodType } = ChannelContract[channel]
    channels.handle(channel, async (sender, payload, carrier) => {
      // Outside the failure encoding: whoever is refused here gets no more than a plain sentence.
      validateChannelSender(shell, sender)
      const answer = async () => {
        const request = entry.request.parse(payload) as RequestOf<typeof channel>
        return readAnswer(entry.response, await handler(request, sender))
      }
      const call = () => trace(channel, answer, carrier)
      try {
        if (!sharedReads.has(channel)) return await call()
        const { generation } = shell.workspace
        const key = [channel, generation, shell.workspace.requireWorkspaceId(), payload]
        return await reader.read(JSON.stringify(key), call)
      } catch (error) {
        // The traced call doesn't know of this failure, which came while it was still running.
        if (error instanceof WorkRefreshError) diagnostics.capture('ipc.failed', error)
        throw toWireFailure(error)
      }
    })
  }
}

/** Only the application's own page in the main window may ask for anything. */
export function validateChannelSender(shell: ShellState, { window, frame }: ChannelSender) {
  const refuse = (message: string) => {
    throw new ProductError('validation-failed', message)
  }
  if (!window || window !== shell.mainWindow) refuse('Invalid IPC sender')
  if (!frame.isMainFrame) refuse('IPC is restricted to the main frame')
  if (!frame.url.startsWith('file:')) refuse('IPC sender URL is not trusted')
}

/** Only the message of a failure reaches the window, so it carries what a program needs to know. */
export function toWireFailure(error: unknown) {
  if (error instanceof ServiceError) {
    const { code, retryAfter } = error
    return new Error(JSON.stringify({ code, retryAfter }), { cause: error })
  }
  if (error instanceof ProductError) {
    const { code, message } = error
    return new Error(JSON.stringify({ code, message }), { cause: error })
  }
  const message = describeStorageFailure(error)
  return message ? new Error(JSON.stringify({ message }), { cause: error }) : error
}

/** Reads of the routine store that several parts of the window make at the same moment. */
const sharedReads = new Set<string>([
  'routines.storage.status',
  'routines.overview',
  'routines.queue',
  'routines.history',
  'routines.occurrence',
  'routines.decisions',
  'routines.decisions.prepare',
])
