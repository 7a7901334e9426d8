/*
 * Gathers the ids of many read targets into sets, one for each kind of name, so that a lookup
 * needn't go through the targets again. The sets are filled once by the constructor and don't
 * follow later changes to the targets.
 */
import type { MailReadTarget } from '../../shared/records/emailTriage.ts'
import { plainId, plainUri } from './readTargets.ts'

/** Tells what thousands of targets name. */
export class TargetIndex {
  readonly #threadIds = new Set<string>()
  readonly #messageIds = new Set<string>()
  readonly #resourceUris = new Set<string>()
  readonly #internetMessageIds = new Set<string>()

  constructor(targets: readonly MailReadTarget[]) {
    for (const target of targets) {
      const { providerThreadId, messageIds, resourceUris = [], internetMessageIds = [] } = target
      // Null means that the thread is unknown, so it must not make two such targets look alike.
      if (providerThreadId !== null) this.#threadIds.add(providerThreadId)
      // Message ids and URIs are brought to their plain form here and again at lookup; changing
      // one side alone would miss matches.
      for (const id of messageIds) this.#messageIds.add(plainId(id))
      for (const uri of resourceUris) this.#resourceUris.add(plainUri(uri))
      for (const id of internetMessageIds) this.#internetMessageIds.add(id)
    }
  }

  hasMessage(messageId: string) {
    return this.#messageIds.has(plainId(messageId))
  }

  hasResource(uri: string) {
    return this.#resourceUris.has(plainUri(uri))
  }

  /** Whether any of them is about the same thread or message. */
  overlaps(target: MailReadTarget) {
    const { providerThreadId, messageIds, resourceUris = [], internetMessageIds = [] } = target
    // One shared name of any kind is enough. A target that names nothing overlaps with nothing.
    return (
      (providerThreadId !== null && this.#threadIds.has(providerThreadId)) ||
      messageIds.some((id) => this.hasMessage(id)) ||
      resourceUris.some((uri) => this.hasResource(uri)) ||
      internetMessageIds.some((id) => this.#internetMessageIds.has(id))
    )
  }
}
