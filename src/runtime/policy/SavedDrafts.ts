import { isDraft } from './buildActionIntent.ts'
import type { JudgedCall } from './JudgedCall.ts'
import { normalMember, recipientsOf } from './recipientsOf.ts'

const rememberedDrafts = 1000

/**
 * To whom the mailbox drafts are addressed that runs have saved. Sending one names no address, so
 * that nobody else could tell where the mail goes.
 */
export class SavedDrafts {
  /** By draft, the recipients that each member of the saving calls named. */
  #drafts = new Map<string, Record<string, string[]>>()

  create(draftId: string, input: Record<string, unknown>) {
    this.#drafts.set(draftId, {})
    this.update([draftId], input)
    if (this.#drafts.size > rememberedDrafts) this.#drafts.delete(this.#drafts.keys().next().value!)
  }

  /** A draft from elsewhere stays unknown: it may have recipients that this call doesn't name. */
  update(draftIds: readonly string[], input: Record<string, unknown>) {
    for (const draftId of draftIds) {
      const recipients = this.#drafts.get(draftId)
      if (!recipients) continue
      for (const [member, value] of Object.entries(input)) {
        const named = recipientsOf({ [member]: value })
        // A connector may take an empty list for "as before".
        if (named.length > 0) recipients[member] = named
      }
    }
  }

  forget(draftIds: readonly string[]) {
    for (const draftId of draftIds) this.#drafts.delete(draftId)
  }

  /**
   * Nothing when no draft is named, or one of them has no known reader: it may have one all the same,
   * from the mail that it answers or in a whole mail that was saved as a single text.
   */
  recipientsOf(draftIds: readonly string[]) {
    const drafts = draftIds.map((draftId) => Object.values(this.#drafts.get(draftId) ?? {}).flat())
    const areKnown = drafts.length > 0 && drafts.every((recipients) => recipients.length > 0)
    return areKnown ? drafts.flat() : undefined
  }
}

/** The ids of the saved drafts that a call changes or sends; nothing when it does neither. */
export function savedDraftsIn({ call, operation }: Pick<JudgedCall, 'call' | 'operation'>) {
  const { capability, rawOperationName } = operation
  // All of them: the model may name a harmless draft beside the one that the connector will take.
  const ids = Object.entries(call.input)
    .filter(([member]) => /^(draft|draftid|id|messageid)$/.test(normalMember(member)))
    .map(([, value]) => String(value))
  if (isDraft(capability)) return ids
  if (capability !== 'email.send') return undefined
  // Forwarding names the id of a message, which is no draft.
  const namesMail = ids.length > 0 && !/forward|reply/i.test(rawOperationName)
  return namesMail || /draft/i.test(rawOperationName) ? ids : undefined
}
