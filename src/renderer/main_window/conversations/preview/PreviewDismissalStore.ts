/*
 * Remembers one dismissed key per conversation in the given storage, separately for each
 * workspace. Every call reads the stored text afresh, so instances on the same storage agree.
 */
import * as z from 'zod'

const mostConversations = 200
const textSchema = z.string().min(1)

/** What the user has closed last in each conversation, the latest at the end. */
export class PreviewDismissalStore {
  readonly #storage: Storage
  readonly #key: string

  constructor(storage: Storage, workspaceId: string) {
    this.#storage = storage
    this.#key = `tav.conversations.preview-dismissals.v1:${workspaceId}`
  }

  isDismissed(conversationId: string, key: string) {
    return this.#read().get(conversationId) === key
  }

  dismiss(conversationId: string, key: string) {
    const dismissals = this.#read()
    // Setting an existing key would leave it in its old place in the Map; deleting it first moves
    // it to the end.
    dismissals.delete(conversationId)
    dismissals.set(conversationId, key)
    this.#write(dismissals)
  }

  clear(conversationId: string) {
    const dismissals = this.#read()
    if (dismissals.delete(conversationId)) this.#write(dismissals)
  }

  #read() {
    // Stays undefined if reading or parsing throws; the schema then rejects it and data falls back
    // to {}.
    let stored: unknown
    try {
      stored = JSON.parse(this.#storage.getItem(this.#key) ?? '{}')
    } catch {}
    const { data = {} } = z.record(z.string(), z.unknown()).safeParse(stored)
    return new Map(
      Object.entries(data).flatMap(([conversationId, key]) => {
        const text = textSchema.safeParse(key)
        // Drops a bad entry alone and keeps the others.
        return conversationId && text.success ? [[conversationId, text.data] as const] : []
      }),
    )
  }

  #write(dismissals: Map<string, string>) {
    // Cuts from the front, where the oldest stand.
    const latest = [...dismissals].slice(-mostConversations)
    try {
      this.#storage.setItem(this.#key, JSON.stringify(Object.fromEntries(latest)))
    } catch {
      // At worst, a document that was closed opens again.
    }
  }
}
