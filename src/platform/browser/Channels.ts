/*
 * Keeps one handler for each channel name and turns a request into a message for the page, an
 * answer or a failure under the request's own id.
 */
import type { ChannelHandler, ChannelSender, DesktopChannels } from '../Desktop.ts'
import type { ToPage } from '../page/connectToDesktop.ts'

/** The main process's end of every request channel. */
export class Channels implements DesktopChannels {
  #handlers = new Map<string, ChannelHandler>()

  handle(channel: string, handler: ChannelHandler) {
    if (this.#handlers.has(channel)) throw new Error(`"${channel}" has its handler already.`)
    this.#handlers.set(channel, handler)
  }

  async answer(
    sender: ChannelSender,
    id: number,
    channel: string,
    values: unknown[],
  ): Promise<ToPage> {
    // A missing handler and one that throws or rejects both end as a failure message, with the
    // error's text alone.
    try {
      const handler = this.#handlers.get(channel)
      if (!handler) throw new Error(`Nobody answers "${channel}".`)
      return ['answer', id, await handler(sender, ...values)]
    } catch (error) {
      return ['failure', id, error instanceof Error ? error.message : String(error)]
    }
  }
}
