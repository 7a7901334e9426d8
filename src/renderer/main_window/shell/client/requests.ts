import type {} from '../../../../bridge/bridge.ts'
import type { RequestChannel, RequestInput } from '../../../../shared/contract/ChannelContract.ts'

export type Bridge = Window['tav']

/** The bridge is looked up at each call, so that rules beside a screen can be tested in Node. */
export const invoke: Bridge['invoke'] = (channel, request) => window.tav.invoke(channel, request)

/** A question without arguments. */
export const ask =
  <C extends QuestionChannel>(channel: C) =>
  () =>
    invoke(channel, {} as RequestInput<C>)

/** The argument is the whole request. */
export const send =
  <C extends RequestChannel>(channel: C) =>
  (request: RequestInput<C>) =>
    invoke(channel, request)

/** One field of a channel's request. */
export type Field<
  C extends RequestChannel,
  Name extends keyof RequestInput<C>,
> = RequestInput<C>[Name]

type QuestionChannel = {
  [C in RequestChannel]: Record<string, never> extends RequestInput<C> ? C : never
}[RequestChannel]
