import { cutText } from '../../../shared/memory/cutText.ts'
import { emailIdentityKey, normalizeMatchText } from '../../identityKeys.ts'
import type { CaptureObservation, CaptureProposal } from '../captureRecords.ts'

/**
 * The AI is told who has written a mail by the address alone. A name that it has made of it becomes the
 * one that the sender goes by.
 */
export function withSendersName(
  proposal: CaptureProposal,
  supporting: readonly CaptureObservation[],
): CaptureProposal {
  const { counterparty } = proposal
  if (!counterparty) return proposal
  const keys = counterparty.identityKeys.map((key) => emailIdentityKey(key.replace(/^email:/i, '')))
  const sender = supporting
    .flatMap(({ segments = [] }) => segments.flatMap(({ speaker }) => speaker ?? []))
    .find(({ name, address }) => name.trim() && keys.includes(emailIdentityKey(address)))
  if (!sender) return proposal
  const known = new Set(normalizeMatchText(sender.address).split(' '))
  const words = normalizeMatchText(counterparty.displayName).split(' ')
  if (!words.every((word) => known.has(word))) return proposal
  return {
    ...proposal,
    counterparty: { ...counterparty, displayName: cutText(sender.name.trim(), 200) },
  }
}
