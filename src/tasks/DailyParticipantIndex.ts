import { emailIdentityKey, nameIdentityKey } from './identityKeys.ts'

export interface DailyParticipant {
  email?: string | null
  name?: string | null
}

type Batches = Iterable<DailyParticipant[]> | AsyncIterable<DailyParticipant[]>

/**
 * Whom the user meets today, as the last capture pass has found. It is forgotten when the workspace
 * closes.
 */
export class DailyParticipantIndex {
  #localDate = ''
  #keys: ReadonlySet<string> = new Set()

  identityKeys(localDate: string): ReadonlySet<string> {
    return localDate === this.#localDate ? this.#keys : new Set()
  }

  /** The check raises when the caller's work no longer counts; readers then keep what they had. */
  async replaceFromBatches(
    localDate: string,
    batches: Batches,
    check: () => void | Promise<void> = () => {},
  ) {
    const keys = new Set<string>()
    const holdersByName = new Map<string, Set<string>>()
    let anonymous = 0
    for await (const batch of batches) {
      await check()
      for (const { email, name } of batch) {
        const holder = email ? emailIdentityKey(email) : `anonymous:${anonymous++}`
        if (email) keys.add(holder)
        const nameKey = name && nameIdentityKey(name)
        if (!nameKey || nameKey === 'name:') continue
        const holders = holdersByName.get(nameKey)
        if (holders) holders.add(holder)
        else holdersByName.set(nameKey, new Set([holder]))
      }
    }
    // A name that two people share says nothing about either.
    for (const [nameKey, holders] of holdersByName) if (holders.size === 1) keys.add(nameKey)
    await check()
    this.#localDate = localDate
    this.#keys = keys
  }
}
