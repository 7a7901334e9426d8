import type { ChildProcess } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import type * as z from 'zod'
import { toWireFailure } from '../../src/main/channels/registerChannel.ts'
import {
  ChannelContract,
  type EventChannel,
  type RequestChannel,
  type RequestOf,
} from '../../src/shared/contract/ChannelContract.ts'
import { ProductError } from '../../src/shared/errors/ProductError.ts'

type Contract = typeof ChannelContract
type Response<C extends RequestChannel> = z.input<Contract[C]['response']>
type Event<C extends EventChannel> = z.input<Contract[C]['event']>

export type Answers = {
  [C in RequestChannel]?:
    | Response<C>
    | ((request: RequestOf<C>) => Response<C> | Promise<Response<C>>)
}

/** What the application asks, and hears: without an answer here, its own service answers. */
export interface Question {
  id: number
  channel: RequestChannel
  request: unknown
}
export type Reply = { id: number } & (
  | { value: unknown }
  | { failure: string }
  | { unanswered: true }
)
export interface Announcement {
  channel: EventChannel
  payload: unknown
}

/**
 * Answers the window's page in place of the services. An answer is a value or a
 * function, which may wait, refuse with a `ProductError`, or let a later request overtake it.
 */
export class AnswerTable {
  /** May change at any time. */
  readonly answers: Answers
  #application: ChildProcess | undefined

  constructor(answers: Answers = {}) {
    this.answers = answers
  }

  connect(application: ChildProcess) {
    this.#application = application
    application.on('message', async (question: Question) => {
      const reply: Reply = { id: question.id, ...(await this.#answer(question)) }
      // It may end while an answer is on its way.
      if (application.connected) application.send(reply, () => {})
    })
  }

  send<C extends EventChannel>(channel: C, event: Event<C>) {
    const announcement: Announcement = {
      channel,
      // The page never sees an event that breaks its record, and nobody would learn why.
      payload: ChannelContract[channel].event.parse(event),
    }
    this.#application!.send(announcement)
  }

  /** Sends the events in order and at an even pace. */
  async sendAll<C extends EventChannel>(channel: C, events: Event<C>[], perSecond: number) {
    const start = performance.now()
    for (const [index, event] of events.entries()) {
      const early = start + (index * 1000) / perSecond - performance.now()
      if (early > 0) await wait(early)
      this.send(channel, event)
    }
  }

  async #answer({ channel, request }: Question) {
    const answer = this.answers[channel] as unknown
    if (answer === undefined) return { unanswered: true as const }
    try {
      const value = typeof answer === 'function' ? await answer(request) : answer
      return { value: ChannelContract[channel].response.parse(value) }
    } catch (error) {
      if (!(error instanceof ProductError)) console.error(`No answer to "${channel}":`, error)
      return { failure: (toWireFailure(error) as Error).message }
    }
  }
}
