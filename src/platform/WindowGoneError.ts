/** The window, its page or its frame no longer exists, so nothing can be sent to it. */
export class WindowGoneError extends Error {
  override name = 'WindowGoneError'

  constructor() {
    super('The window no longer exists.')
  }
}
