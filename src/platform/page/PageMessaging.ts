/**
 * What the bridge script finds in its own world of the page. The page's code can reach none of
 * it, only the object that `publish` shows.
 */
export interface PageMessaging {
  request(channel: string, ...values: unknown[]): Promise<unknown>
  listen(channel: string, listener: (payload: unknown) => void): () => void
  /** The path of a dropped, pasted or chosen file; empty when it has none. */
  pathOfFile(file: File): Promise<string>
  /**
   * Publishes a frozen object to the page under a global name. Its members are functions; a call
   * from the page arrives here with its arguments copied, functions among them callable. A member
   * named `on…` subscribes: it returns its own ending at once. Any other answers a promise.
   */
  publish(name: string, members: Record<string, (...values: never[]) => unknown>): void
}
