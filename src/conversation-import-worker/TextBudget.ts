import { ProductError } from '../shared/errors/ProductError.ts'

/** Keeps a conversation small enough to be handed to the main process at once. */
export class TextBudget {
  #remainingBytes = 64 * 1024 * 1024

  spend(text: string) {
    this.#remainingBytes -= Buffer.byteLength(text)
    if (this.#remainingBytes < 0) {
      throw new ProductError(
        'validation-failed',
        'This session exceeds the 64 MiB visible-text reading limit.',
      )
    }
  }
}
