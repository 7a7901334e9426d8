/*
 * Folds triage records whose threads share a key into one, changing the caller's `records` and
 * `aliases` in place. One pass over the sorted records remembers the survivor to which each key
 * led; a record that meets earlier survivors is merged with them, and whoever gives way leaves
 * `records` and gets an alias.
 */
import { compareTexts } from '../../../shared/compareTexts.ts'
import {
  adoptKnownThreadId,
  resolveThreadAlias,
} from '../../../shared/node/mail/mailThreadIdentity.ts'
import type { EmailTriageFile, EmailTriageRecord } from '../../../shared/records/emailTriage.ts'
import { mergeMailThread } from '../../threads/mergeMailThread.ts'
import { threadKeys } from '../../threads/ThreadIndex.ts'

/** Makes one record of those that turned out to be the same thread. Two different drafts both stay. */
export function consolidateTriageRecords(state: Pick<EmailTriageFile, 'records' | 'aliases'>) {
  const { records, aliases } = state
  const survivors = new Map<string, string>()
  // Drafts come first, so that copies without one join them. Then the earliest `classifiedAt`
  // leads, a missing one before all, and the id settles ties.
  const ordered = Object.values(records).sort(
    (a, b) =>
      Number(b.draft !== null) - Number(a.draft !== null) ||
      compareTexts(a.classifiedAt ?? '', b.classifiedAt ?? '') ||
      compareTexts(a.thread.threadId, b.thread.threadId),
  )
  for (const { thread } of ordered) {
    const keys = threadKeys(thread)
    const known = keys.flatMap((key) => survivors.get(key) ?? [])
    // A remembered survivor may have given way since: if A has key 1, B keys 2 and 3, and C keys 1
    // and 2, C brings all under A, while key 3 still names B and needs its alias.
    const ids = [...known.map((id) => resolveThreadAlias(state, id)), thread.threadId]
    const group = [...new Set(ids)].flatMap((id) => records[id] ?? [])
    const first = group.find(({ draft }) => draft) ?? group[0]
    if (!first) continue
    const survivorId = first.thread.threadId
    let survivor = first
    for (const member of group) {
      // Equal draft revisions still merge; a member with a different one keeps its own record and
      // gets no alias.
      const holdsOther = member.draft && member.draft.revision !== survivor.draft?.revision
      if (member === first || (holdsOther && survivor.draft)) continue
      survivor = mergeRecords(survivor, member)
      const { threadId } = member.thread
      aliases[threadId] = survivorId
      delete records[threadId]
    }
    records[survivorId] = survivor
    for (const key of keys) survivors.set(key, survivorId)
  }
}

function mergeRecords(survivor: EmailTriageRecord, member: EmailTriageRecord): EmailTriageRecord {
  const { threadId } = survivor.thread
  // The result is filed under the survivor's id, so the member's must not come through.
  const adopted = { ...adoptKnownThreadId(member.thread, [survivor.thread]), threadId }
  const thread = mergeMailThread(survivor.thread, adopted)
  // On a tie, also of two missing times, the survivor counts as the later.
  const isMemberLater = (member.classifiedAt ?? '') > (survivor.classifiedAt ?? '')
  const later = isMemberLater ? member : survivor
  const read = new Set([...survivor.readMessageIds, ...member.readMessageIds])
  return {
    thread,
    classification: later.classification ?? survivor.classification ?? member.classification,
    classifiedRevision: later.classifiedRevision,
    classifiedAt: later.classifiedAt,
    contextRevision: later.contextRevision,
    readMessageIds: readOf(thread, read),
    dismissedThrough: survivor.dismissedThrough ?? member.dismissedThrough,
    draft: survivor.draft ?? member.draft,
  }
}

/** Of these messages, those that the thread still has. */
export function readOf(
  { messages }: EmailTriageRecord['thread'],
  read: { has(id: string): boolean },
) {
  // Follows the order of the messages, not that of `read`.
  return messages.map(({ messageId }) => messageId).filter((id) => read.has(id))
}
